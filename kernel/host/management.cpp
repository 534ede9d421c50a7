#include "kernel/host/management.h"

#include "kernel/assert.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/drivers/mailboxes/mailbox.h"
#include "kernel/host/route_table.h"
#include "kernel/power/power.h"
#include "kernel/threads/wait.h"

namespace {
ManagementEndpointState management;
bool has_management = false;

void check(KSQ_status status) { KSQ_CHECK(status == KSQ_ST_OK, "KSQ_ST_OK == status"); }

void restart_management_route() {
  check(_ksq_mbi_route_set_enabled(ManagementEndpointState::kRoute, false));
  check(_ksq_mbi_route_set_enabled(ManagementEndpointState::kRoute, true));
  check(_ksq_mbi_endpoint_start(ManagementEndpointState::kEndpoint));
}

void send_hello(ManagementEndpointState& record) {
  record.state = kHelloSent;
  ManagementWord hello;
  hello.type = kHello;
  hello.lowest_version = kManagementVersion;
  hello.highest_version = kManagementVersion;
  check(_ksq_mgmt_send(hello, KSQ_WAIT_FOREVER));
  wait_until(&record, [&] { return record.state == kManagementRunning; });
}

void set_services_ready(ManagementEndpointState& record) {
  record.services_ready = true;
  ignore(_ksq_thread_wakeup_all(&record));
}

// Reconnects to the host after a low-power state. A host that has stayed on does not announce its power state again, so
// the known state is used.
void handle_power_up(ManagementEndpointState& record, const KSQ_power_change& change) {
  if (!change.loses_registers && !change.resets_session) return;
  restart_management_route();
  if (record.state == kManagementRunning) return;  // the connection has survived an idle period
  send_hello(record);
  if (KSQ_power_remote_state(ManagementEndpointState::kRoute) == KSQ_POWER_ON) set_services_ready(record);
}

void handle_power_down(ManagementEndpointState& record, const KSQ_power_change& change) {
  if (change.is_idle) return;
  record.services_ready = false;
  record.state = kManagementIdle;
  record.version = 0;
  record.host_options = 0;
  check(_ksq_mbi_route_set_started(ManagementEndpointState::kRoute, false));
  if (!change.resets_session)
    ignore(_ksq_mbi_endpoint_start(endpoint_handle(ManagementEndpointState::kRoute, KSQ_EP_CRASHLOG)));
}

void on_power_changed(void* context, const KSQ_power_change& change) {
  auto& record = *static_cast<ManagementEndpointState*>(context);
  if (change.is_power_up()) handle_power_up(record, change);
  if (change.is_power_down()) handle_power_down(record, change);
}

KSQ_status acknowledge(ManagementMessageType type, u32 state, u32 timeout) {
  ManagementWord word;
  word.type = type;
  word.power = power_state_to_wire(state);
  KSQ_status status;
  do status = _ksq_mgmt_send(word, timeout);
  while (status == KSQ_ST_FULL);
  return status;
}
}  // namespace

KSQ_status _ksq_mgmt_start(KSQ_workloop* workloop) {
  // Discards messages that the host has sent to a previous image. This only happens at the first start: while the image
  // wakes from sleep, the host may already send messages to it.
  ignore(_ksq_dev_control(_ksq_mbi_route_inbox(ManagementEndpointState::kRoute), KSQ_MAILBOX_DRAIN));
  _ksq_event_source_init(&management.source, _ksq_mgmt_serve, &management);
  KSQ_status status = _ksq_workloop_add_event_source(workloop, &management.source);
  if (status == KSQ_ST_OK)
    status = KSQ_mbi_endpoint_attach(ManagementEndpointState::kEndpoint, _ksq_mgmt_receive, &management);
  if (status == KSQ_ST_OK) status = _ksq_power_register_sleep_callback(on_power_changed, &management);
  has_management = status == KSQ_ST_OK;
  return status;
}

ManagementEndpointState* _ksq_mgmt_instance() { return has_management ? &management : nullptr; }

bool _ksq_mgmt_has_messages() {
  if (!has_management) return false;
  const Endpoint* const endpoint = _ksq_mbi_routes[ManagementEndpointState::kRoute]->find(KSQ_EP_MANAGEMENT);
  return KSQ_queue_count(&endpoint->queue) != 0;
}

void KSQ_mgmt_wait_for_services() {
  if (has_management) wait_until(&management, [] { return management.services_ready; });
}

KSQ_status KSQ_platform_ack_local_power_state(u32 state) {
  if (!has_management) return KSQ_ST_NO_DEVICE;
  return acknowledge(kLocalPowerAck, state, state == KSQ_POWER_ON ? KSQ_WAIT_FOREVER : 0);
}

KSQ_status KSQ_platform_ack_remote_power_state(u32 state, ManagementEndpointState* record) {
  if (!record) return KSQ_ST_INVALID;
  const KSQ_status status = acknowledge(kHostPower, state, KSQ_WAIT_FOREVER);
  if (state == KSQ_POWER_ON) set_services_ready(*record);
  return status;
}

void _ksq_mgmt_get_host_options(u32* options) {
  const ManagementEndpointState* const record = _ksq_mgmt_instance();
  if (record && record->state >= kExchangingEndpointMaps) *options = record->host_options;
}
