#include "host/management.h"

namespace host {

ManagementProtocol::ManagementProtocol(Endpoint& endpoint) : endpoint_(endpoint) {
  endpoint_.on_message([this](u64 word) { receive({word}); });
}

void ManagementProtocol::send_supported_versions(u32 lowest, u32 highest) {
  ManagementWord word;
  word.type = kHelloReply;
  word.lowest_version = lowest;
  word.highest_version = highest;
  word.host_options = options;
  send(word);
}

void ManagementProtocol::send_endpoint_map(u32 map, u32 index, bool last) {
  ManagementWord word;
  word.type = kEndpointMap;
  word.map = map;
  word.map_index = index;
  word.last_map = last;
  send(word);
}

void ManagementProtocol::send(u32 type, u32 value) {
  ManagementWord word;
  word.type = type;
  word.value = value;
  send(word);
}

void ManagementProtocol::run(u32 endpoint, u32 command) {
  ManagementWord word;
  word.type = kStartOrStopEndpoint;
  word.value = command;
  word.endpoint = endpoint;
  send(word);
}

void ManagementProtocol::request_power(u32 state) { send(kLocalPower, power_state_to_wire(state)); }

void ManagementProtocol::set_host_power_state(u32 state) {
  announced_host_power_ = state;
  send(kHostPower, power_state_to_wire(state));
}

void ManagementProtocol::hold_power() { send(kPowerHold, 0); }
void ManagementProtocol::release_power() { send(kPowerHold, 1); }
void ManagementProtocol::echo(u32 value) { send(kEchoRequest, value); }

void ManagementProtocol::reset() {
  endpoints_.clear();
  power_ = host_power_state_ = announced_host_power_ = KSQ_POWER_OFF;
  echoed_.reset();
}

void ManagementProtocol::receive(const ManagementWord& word) {
  switch (word.type) {
    case kHello: return handle_hello();
    case kEndpointMap: return handle_endpoint_map(word);
    case kLocalPowerAck: return handle_power_state(power_state_from_wire(word.power));
    case kHostPower:
      host_power_state_ = power_state_from_wire(word.power);
      if (is_up() && on_up) on_up();
      return;
    case kEchoReply: echoed_ = word.value; return;
  }
}

void ManagementProtocol::handle_hello() {
  endpoints_.clear();
  if (accepts_version) send_supported_versions();
}

void ManagementProtocol::handle_endpoint_map(const ManagementWord& offered_map) {
  ManagementWord answer = offered_map;
  u32 map = 0;
  for (u32 bit = 0; bit < 32; ++bit) {
    if (!(offered_map.map >> bit & 1)) continue;
    const u32 endpoint = 32 * offered_map.map_index + bit;
    endpoints_.insert(endpoint);
    if (!starts || starts(endpoint)) map |= 1u << bit;
  }
  answer.map = map;
  if (answers_maps) send(answer);
}

// While a coprocessor sleeps, it remembers the host's power state. It aborts if the host then announces the same state
// again, so the host announces only changes.
void ManagementProtocol::handle_power_state(u32 state) {
  power_ = state;
  if (state == KSQ_POWER_ON && switches_on && announced_host_power_ != KSQ_POWER_ON)
    set_host_power_state(KSQ_POWER_ON);
}

}  // namespace host
