// Handles the host's messages on endpoint 0. Messages that only change a state are handled by the interrupt handler,
// the others by the workloop.
#include "kernel/assert.h"
#include "kernel/host/management.h"
#include "kernel/host/route_table.h"
#include "kernel/power/power.h"

namespace {
[[noreturn]] void stop(const ManagementWord& word, KSQ_status status) {
  KSQ_abort("MGMT msg=0x%llx st=%x", static_cast<unsigned long long>(word.word), status);
}

void start_or_stop_endpoint(const ManagementWord& word) {
  const _ksq_endpoint_handle endpoint = endpoint_handle(ManagementEndpointState::kRoute, word.endpoint);
  switch (word.value) {
    case kStartEndpointAction: ignore(_ksq_mbi_endpoint_start(endpoint)); break;
    case kStopEndpointAction: ignore(_ksq_mbi_endpoint_stop(endpoint)); break;
  }
}

void set_state(ManagementEndpointState& record, ManagementState state) {
  record.state = state;
  ignore(_ksq_thread_wakeup_all(&record));
}

// Sends the next nonzero word of the endpoint map, or the last word if all remaining words are 0.
void send_endpoint_map(ManagementEndpointState& record) {
  const u32 words = _ksq_mbi_route_map_words(ManagementEndpointState::kRoute);
  u32 index = record.map_index;
  while (index + 1 < words && _ksq_mbi_route_map_word(ManagementEndpointState::kRoute, index) == 0) ++index;
  record.map_index = index + 1;

  ManagementWord word;
  word.type = kEndpointMap;
  word.last_map = index + 1 >= words;
  if (index < words) {
    word.map = _ksq_mbi_route_map_word(ManagementEndpointState::kRoute, index);
    word.map_index = index;
  }
  const KSQ_status status = _ksq_mgmt_send(word, KSQ_WAIT_FOREVER);
  KSQ_CHECK(status == KSQ_ST_OK, "KSQ_ST_OK == status");
}

void handle_hello_reply(ManagementEndpointState& record, const ManagementWord& word) {
  const bool accepted =
      word.lowest_version == kManagementVersion && word.highest_version == kManagementVersion;
  record.version = word.highest_version;
  record.host_options = accepted ? +word.host_options : 0;
  if (!accepted) {
    set_state(record, kVersionRefused);
    stop(word, KSQ_ST_BAD_STATE);
  }
  record.map_index = 0;
  set_state(record, kExchangingEndpointMaps);
  send_endpoint_map(record);
}

void handle_endpoint_map(ManagementEndpointState& record, const ManagementWord& word) {
  // If the host has not answered the greeting yet, this message belongs to a connection that a power-down has ended.
  if (record.state < kExchangingEndpointMaps) return;
  const u32 endpoint_0 = word.map_index == 0;  // endpoint 0 is already started
  _ksq_mbi_route_start_mapped(ManagementEndpointState::kRoute, word.map_index, word.map & ~endpoint_0);
  if (!word.last_map) return send_endpoint_map(record);
  set_state(record, kManagementRunning);
  _ksq_mbi_route_wake_senders(ManagementEndpointState::kRoute);
}

void answer_echo(const ManagementWord& request) {
  ManagementWord word;
  word.type = kEchoReply;
  word.value = +request.value;
  const KSQ_status status = _ksq_mgmt_send(word, KSQ_WAIT_FOREVER);
  if (status != KSQ_ST_OK) stop(request, status);
}

void handle_message(ManagementEndpointState& record, const ManagementWord& word) {
  switch (word.type) {
    case kHello: return _ksq_power_request_local_state(KSQ_POWER_ON);
    case kHelloReply: return handle_hello_reply(record, word);
    case kEchoRequest: return answer_echo(word);
    case kEchoReply: stop(word, KSQ_ST_NOT_SUPPORTED);
    case kEndpointMap: return handle_endpoint_map(record, word);
    default: stop(word, KSQ_ST_BAD_STATE);
  }
}
}  // namespace

bool _ksq_mgmt_receive(void* context, u64 message) {
  auto& record = *static_cast<ManagementEndpointState*>(context);
  const ManagementWord word{message};
  switch (word.type) {
    case kStartOrStopEndpoint: start_or_stop_endpoint(word); return true;
    case kLocalPower: _ksq_power_request_local_state(power_state_from_wire(word.power)); return true;
    case kPowerHold: _ksq_power_hold_update(!word.release); return true;
    case kHostPower:
      _ksq_power_host_state_changed(ManagementEndpointState::kRoute, power_state_from_wire(word.power),
                                    &record);
      return true;
    case 0:
    case kLocalPowerAck:
    case 15: return true;
    default: ignore(_ksq_event_source_signal(&record.source)); return false;
  }
}

u32 _ksq_mgmt_serve(void* context) {
  for (;;) {
    ManagementWord word;
    const KSQ_status status = KSQ_mbi_endpoint_receive_msg(ManagementEndpointState::kEndpoint, &word.word, 0);
    if (status == KSQ_ST_EMPTY) return 0;
    if (status != KSQ_ST_OK) KSQ_abort("MGMT st=%x", status);
    handle_message(*static_cast<ManagementEndpointState*>(context), word);
  }
}

KSQ_status _ksq_mgmt_send(const ManagementWord& word, u32 timeout) {
  return KSQ_mbi_endpoint_send_msg(ManagementEndpointState::kEndpoint, word.word, timeout);
}
