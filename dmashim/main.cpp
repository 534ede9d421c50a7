// Start-up, and the loop that processes all requests of the host.
#include <algorithm>

#include "dmashim/dump.h"
#include "dmashim/host_endpoint.h"
#include "dmashim/perf.h"
#include "dmashim/shim_channel.h"
#include "dmashim/shims.h"
#include "dmashim/work.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/host/crashlog.h"
#include "kernel/host/endpoint.h"
#include "kernel/host/kdebug.h"
#include "kernel/host/management.h"
#include "kernel/image/patches.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"
#include "kernel/power/power.h"
#include "kernel/threads/semaphore.h"

namespace {
constexpr u32 kSleepEventCode = 0x81000008, kWakeEventCode = 0x8100000C;
constexpr u64 kShimRegistersSize = 0x80000;
constexpr u32 kMaxLoggedMessages = 64, kMaxTracedEvents = 1024;

_ksq_semaphore work;

bool host_msg_callback(void*, u64) {
  wake_transfer_thread();
  return false;  // leave the message in the endpoint's queue
}

void ep_receive_and_dispatch() {
  if (!host_outbox_has_room()) return;  // take a message only when it can be answered at once
  HostMessage message;
  if (KSQ_mbi_endpoint_receive_msg(kShimMailboxEndpoint, &message.word, 0) != KSQ_ST_OK) return;
  wake_transfer_thread();  // further messages may be waiting
  find_endpoint(message.endpoint).handle_message(message);
}

void wait_for_work() {
  perf_count_sleep();
  perf_idle_begin();
  _ksq_kdebug_record(kSleepEventCode, 0);
  ignore(KSQ_semaphore_wait(&work));
  _ksq_kdebug_record(kWakeEventCode, 0);
  perf_idle_end();
}

[[noreturn]] void dmashim_main_loop() {
  perf_reset();
  for (;;) {
    perf_busy_begin();
    for (HostEndpoint& endpoint : active_endpoints) endpoint.service();
    ep_receive_and_dispatch();
    for (HostEndpoint& endpoint : active_endpoints) endpoint.post_service();
    perf_busy_end();
    perf_count_pass();
    if (KSQ_semaphore_try(&work) != KSQ_ST_OK) wait_for_work();
  }
}

// Restores the register settings after a sleep, before the shims are used: some of these settings configure the fabric
// between the shims and memory.
void dmashim_tunables_power_callback(void*, const KSQ_power_change& change) {
  if (change.ends_sleep) apply_saved_tunables();
}

void dmashim_power_callback(void*, const KSQ_power_change& change) {
  if (change.begins_sleep) perf_sleep_begin();
  if (!change.ends_sleep) return;
  shim_irq_setup_internal();
  perf_sleep_end();
}

u32 dmashim_crashlog_writer(void*, u8* output, u32 capacity) {
  const u32 type = KSQ_crashlog_get_crashlog_type();
  if (type == kInstructionAbort || type == kDataAbort) shim_dump_axi_errors();
  if (type == kAsynchronousAbort || type == kDataAbort) dump_power_registers();
  ep_dump_all();
  shim_dump_states();
  const std::span text = finish_dump();
  const u64 size = std::min<u64>(text.size(), capacity);
  std::copy_n(text.data(), size, output);
  return static_cast<u32>(size);
}

void start_devices() {
  KSQ_dev_configure_mmio(&KSQ_dev_platform, __ksq_patch_KSQ_cpu_wrapper_physical_address.read(),
                         kShimRegistersSize);
  KSQ_dev_platform.cpu_physical_address = __ksq_patch_KSQ_cpu_physical_address.read();
  const KSQ_status status = _ksq_dev_control(&KSQ_dev_platform, KSQ_DEV_INIT);
  KSQ_CHECK(status == KSQ_ST_OK, "status == KSQ_ST_OK");
  KSQ_dev_cjq.set_sleep_allowed(0);
  KSQ_DEV_WRAPPER_OUTBOX.on_space_available = wake_transfer_thread;
}

[[noreturn]] void dmashim_start() {
  for (HostEndpoint* const endpoint : {&default_endpoint, &control_endpoint, &perf_endpoint})
    register_endpoint(endpoint);
  ignore(KSQ_semaphore_init(&work));
  // Power callbacks run in the order of their registration. These two are registered first, so that the shims are
  // restored after a sleep before the mailbox connects to the host again and receives requests.
  ignore(_ksq_power_register_sleep_callback(dmashim_tunables_power_callback, nullptr));
  ignore(_ksq_power_register_sleep_callback(dmashim_power_callback, nullptr));
  start_devices();
  ignore(KSQ_mbi_endpoint_attach(kShimMailboxEndpoint, host_msg_callback, nullptr));
  const auto on_change = [](void*, bool started) {
    if (started) wake_transfer_thread();
  };
  ignore(_ksq_mbi_endpoint_watch(kShimMailboxEndpoint, on_change, nullptr));
  _ksq_scheduler_init();
  KSQ_enable_all_interrupts();
  ignore(KSQ_power_enable());
  ignore(KSQ_crashlog_register_handler(kCrashMessage, 0x101, dmashim_crashlog_writer, nullptr));
  ignore(KSQ_mbi_log_create(0, kMaxLoggedMessages));
  KSQ_kdebug_settings.own_ring = true;
  KSQ_kdebug_settings.capacity = kMaxTracedEvents;
  KSQ_kdebug_init();
  KSQ_kdebug_set_time_type();
  constexpr u32 kPriority = 15;
  // The start-up context becomes this thread.
  KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, kPriority);
  KSQ_mgmt_wait_for_services();
  dmashim_main_loop();
}
}  // namespace

void wake_transfer_thread() { ignore(KSQ_semaphore_signal(&work)); }

int main() { dmashim_start(); }
