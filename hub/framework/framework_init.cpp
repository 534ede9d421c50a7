#include <array>

#include "hub/framework/board/wake_line.h"
#include "hub/framework/devices.h"
#include "hub/framework/dram/access.h"
#include "hub/framework/dram/client.h"
#include "hub/framework/dram/deferred_call.h"
#include "hub/framework/endpoints/table.h"
#include "hub/framework/logging/packed_log.h"
#include "hub/framework/patches.h"
#include "hub/framework/run_loops/pulse_monitor.h"
#include "hub/framework/startup.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/host/management.h"
#include "kernel/host/syslog.h"
#include "kernel/platform/devices.h"
#include "kernel/power/power.h"

namespace {
DRAM_DATA std::array<u32, 3> power_gates{0xF3F0'0427, 0x787F'F03F, 0x1FBF'8000};

// This board has a single table of pins, number 0.
void HMX_gpio_table_apply(u32 table) {
  if (table == 0)
    for (const auto& [pin, configuration] : HMX_gpio_table_get())
      KSQ_require(pins.configure(pin, configuration, nullptr));
}

void HMX_board_gpio_init() {
  HMX_gpio_table_apply(0);
  if (const u32 target = hub_patch_board_target.read()) HMX_gpio_table_apply(target);
  HMX_board_wake_line_init();
}

DRAM_CODE void HMX_board_early_init() {
  u64 gate = power_gate_window.base;
  for (const u32 word : power_gates) {
    write_register32(gate, word);
    gate += sizeof word;
  }
  HMX_board_gpio_init();
  HMX_board_late_init();
}

void prepare_services() {
  _hmx_dram_call_init();
  _hmx_endpoints_init();
  if (HMXEndpoint* const accelerometer = HMX_endpoint_find(EndpointKind::host, "accel"))
    accelerometer->setQueueSizes({.history = hub_patch_acceleration_history.read()});
}
}  // namespace

void HMX_init() {
  prepare_services();
  _hmx_services_init_all();
  _hmx_services_probe_all();
  _hmx_services_select_and_start();
  _hmx_endpoints_attach_services();
  _hmx_services_system_ready();
  _hmx_services_announce();
  HMX_os_log(4, "===( BEV IS READY )===");
  ignore(KSQ_syslog(1, __FILE__, __LINE__, "===( BEV IS READY )==="));
  if (hub_patch_nap_enable.read()) _ksq_power_hold_update(false);
}

void HMX_framework_init() {
  KSQ_mgmt_wait_for_services();
  HMX_dram_client_platform_init();
  HMX_board_early_init();
  HMX_init();
  ignore(_ksq_dev_control(&KSQ_dev_syslog_mbi, KSQ_SYSLOG_DRAIN));
  HMX_pulse_monitor_watch(HMX_main_runloop);
}
