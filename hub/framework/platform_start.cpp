// Starts the devices of the always-on processor and its links to other processors, before any thread runs.
#include "hub/framework/devices.h"
#include "hub/framework/dram/access.h"
#include "hub/framework/routes.h"
#include "hub/framework/startup.h"
#include "kernel/core/interrupts.h"
#include "kernel/core/wait.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/host/crashlog.h"
#include "kernel/host/crashlog_relay.h"
#include "kernel/host/syslog.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"
#include "kernel/power/power.h"
#include "kernel/protocol/crashlog_format.h"
#include "kernel/trace/pulvo.h"

namespace {
constexpr u64 kKernelPowerThreadStackSize = 2048;
constexpr u32 kTraceBufferWords = 1024;

void start_kernel_devices() {
  constexpr u32 kLoggedMessages = 32;
  KSQ_syslog_settings.host_entries = 48;
  KSQ_require(KSQ_dev_platform.start());
  KSQ_require(_ksq_pmgr_platform_init());
  KSQ_require(KSQ_mbi_log_create(0, kLoggedMessages));
}

void configure(u32 device, u32 value) {
  KSQ_require(KSQ_dev_pmgr.modify_field(device, &PowerDevice::configuration, 0xFF, value));
}
void set_device_states(std::initializer_list<u32> devices, KSQ_device_state state) {
  for (const u32 device : devices) KSQ_require(_ksq_pmgr_set_target_state(device, state));
}
// If only the image has restarted during sound or haptics, the audio blocks are still on. Switches each block off before
// the blocks that supply it; device 0x02, which supplies all of them, follows later.
void switch_off_audio_blocks() {
  for (const u32 device : {0x16, 0x15, 0x12, 0x14, 0x13}) {
    u32 state = KSQ_DEVICE_ON;
    ignore(KSQ_dev_pmgr.get_state(device, &state));  // fails between two states, when the block is not off either
    if (state != KSQ_DEVICE_OFF) set_device_states({device}, KSQ_DEVICE_OFF);
  }
}
void set_power_state_bit28(std::initializer_list<u32> devices) {
  for (const u32 device : devices) KSQ_require(_ksq_pmgr_set_ps_bit28(device, true));
}

void power_on_hardware_blocks() {
  configure(0x18, 0x20);
  KSQ_require(KSQ_dev_pmgr.set_bit13(0x07, 1));
  KSQ_require(KSQ_dev_map_registers(&power_gate_window));
  PowerDomain* parent = nullptr;
  for (PowerDomain& domain : power_domains) {
    KSQ_require(domain.start(parent));
    parent = &domain;
  }
  set_device_states({0x0B, 0x0C, 0x0D}, KSQ_DEVICE_ON);
  switch_off_audio_blocks();
  set_device_states({0x02, 0x03, 0x04, 0x05}, KSQ_DEVICE_OFF);
  set_device_states({0x31, 0x62, 0x63, 0x4A}, KSQ_DEVICE_ON);
}

void start_buses() {
  KSQ_require(pins.start());
  for (TwoWireInterface& interface : two_wire_interfaces) KSQ_require(interface.start());
  for (SerialInterface& interface : serial_interfaces)
    KSQ_require(_ksq_dev_control(&interface, KSQ_DEV_INIT));
  for (Sequencer& sequencer : sequencers) {
    KSQ_require(_ksq_scm_control(&sequencer, KSQ_DEV_INIT, 0, nullptr));
    KSQ_require(KSQ_crashlog_register_handler(kCrashSequencer, 0x101, _ksq_scm_write_crashlog, &sequencer));
  }
  KSQ_require(command_bus.start());
  set_power_state_bit28({0x31, 0x62, 0x63});
  set_device_states({0x06}, KSQ_DEVICE_ON);
}

// Discards all messages until the route's endpoint gets another callback. A Bluetooth controller without an answer may
// repeat its messages while the image waits for its host, and a full queue would stop the image.
void discard_messages(const MailboxRoute& route) {
  const _ksq_endpoint_handle endpoint = endpoint_handle(route.number, route.endpoints->number);
  KSQ_require(KSQ_mbi_endpoint_attach(
      endpoint, [](void*, u64) { return true; }, nullptr));
}

void open_mailbox_routes() {
  // The display's coprocessor can be off, so crash logs must not read its mailbox.
  KSQ_require(_ksq_dev_control(&display_outbox, KSQ_DEV_IDLE));
  if (const MailboxRoute* const route = HMX_open_route(EndpointKind::sensing, sensing_outbox, sensing_inbox))
    ignore(_ksq_crashlog_relay_start(route->number));
  if (const MailboxRoute* const route = HMX_open_route(EndpointKind::display, display_outbox, display_inbox))
    ignore(KSQ_syslog(5, __FILE__, __LINE__, "PYX / BEV route %u <-------------", route->number));
  if (const MailboxRoute* const route =
          HMX_open_route(EndpointKind::bluetooth, bluetooth_outbox, bluetooth_inbox)) {
    for (RegisterWindow* const window : {&bluetooth_state_window, &bluetooth_control_window})
      KSQ_require(KSQ_dev_map_registers(window));
    discard_messages(*route);
  }
}

void configure_clocks() {
  KSQ_require(KSQ_dev_map_registers(&clock_window));
  for (const auto& [device, offset, mask, value] : HMX_clock_settings) {
    configure(device, 0);
    set_power_state_bit28({device});
    const u64 clock = clock_window.base + offset;
    write_register32(clock, (read_register32(clock) & ~mask) | (value & mask));
  }
  set_power_state_bit28({0x3D, 0x64});
}
}  // namespace

void HMX_platform_start() {
  start_kernel_devices();
  power_on_hardware_blocks();
  start_buses();
  KSQ_require(apply_register_patches(HMX_register_tunables));
  open_mailbox_routes();
  KSQ_require(_ksq_dev_control(&_ksq_prng_device, KSQ_DEV_INIT));
  // The core may only sleep during a wait if it keeps its state.
  KSQ_dev_cjq.set_sleep_allowed(_ksq_arch_has_retention());
  configure_clocks();
  static u32 trace[kTraceBufferWords];
  KSQ_pulvo_trace_buffer_enable(trace, kTraceBufferWords);
  KSQ_require(_ksq_power_start(kKernelPowerThreadStackSize));
  KSQ_require(KSQ_power_register_callback(DRAMAccess::powerStateChanged, nullptr));
  KSQ_require(_ksq_power_register_sleep_callback(HMX_pulse_monitor_power_changed, nullptr));
  _ksq_scheduler_init();
  KSQ_enable_all_interrupts();
  HMX_start_threads();
}
