// Start-up, and the one loop that does everything for the host.
#include "dmashim/dump.h"
#include "dmashim/host_endpoint.h"
#include "dmashim/perf.h"
#include "dmashim/shim_channel.h"
#include "dmashim/shims.h"
#include "dmashim/work.h"
#include "kernel/boot/patches.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/host/crashlog.h"
#include "kernel/host/endpoint.h"
#include "kernel/host/management.h"
#include "kernel/power/platform.h"
#include "kernel/power/power.h"
#include "kernel/threads/semaphore.h"
#include "kernel/trace/kdebug.h"

namespace {
constexpr u32 kEventSleep = 0x81000008, kEventWake = 0x8100000C;
constexpr u64 kWrapperSize = 0x80000;
constexpr u32 kLoggedMessages = 64, kTracedEvents = 1024;

volatile bool has_work;
_ksq_semaphore work;

constexpr u64 kOutboxControl = 0x10C;
union OutboxInterrupts {  // written ones let the interrupt through
  static constexpr u64 offset = 0x104;
  u32 word = 0;
  Bit32<8> room;
};

bool host_msg_callback(void*, u64) {
  request_work();
  return false;  // the message waits in the endpoint's queue
}

void ep_receive_and_dispatch() {
  if (!host_outbox_has_room())
    return request_work();  // a message is taken only when it can be answered at once
  HostMessage message;
  if (KSQ_mbi_endpoint_receive_msg(kShimMailboxEndpoint, &message.word, 0) != KSQ_ST_OK) return;
  request_work();
  endpoint_at(message.endpoint).handle_message(message);
}

void work_through_active_endpoints(void (HostEndpoint::*step)()) {
  for (HostEndpoint* endpoint = active_endpoints.first(); endpoint;) {
    HostEndpoint* const next = endpoint->next;  // a step may move the endpoint to the other list
    (endpoint->*step)();
    endpoint = next;
  }
}

void sleep_until_there_is_work() {
  perf_count_sleep();
  perf_idle_begin();
  _ksq_kdebug_record(kEventSleep, 0);
  ignore(KSQ_semaphore_wait(&work));
  _ksq_kdebug_record(kEventWake, 0);
  perf_idle_end();
}

[[noreturn]] void dmashim_main_loop() {
  perf_reset();
  for (;;) {
    perf_busy_begin();
    work_through_active_endpoints(&HostEndpoint::service);
    ep_receive_and_dispatch();
    work_through_active_endpoints(&HostEndpoint::post_service);
    perf_busy_end();
    perf_count_pass();
    if (!has_work) sleep_until_there_is_work();
    has_work = false;
  }
}

// From sleep the tunables come back first: the shims are reached through the fabric.
void dmashim_tunables_power_callback(void*, u32 from, u32 to, u32) {
  if (from == KSQ_POWER_SLEEP_REACHABLE && to == KSQ_POWER_ON) apply_saved_tunables();
}

void dmashim_power_callback(void*, u32 from, u32 to, u32) {
  if (from == KSQ_POWER_SLEEP_REACHABLE && to == KSQ_POWER_ON) shim_irq_setup_internal();
}

u32 dmashim_crashlog_writer(void*, u8* output, u32 room) {
  const u32 type = KSQ_crashlog_get_crashlog_type();
  const auto text = dump_text.bytes();
  if (type == 3 || type == 4) shim_dump_axi_errors();
  if (type == 10 || type == 4) dump_power_registers();
  ep_dump_all();
  shim_dump_states();
  const u32 size = text.size() < room ? text.size() : room;
  std::copy_n(text.data(), size, output);
  return size;
}

void start_devices() {
  KSQ_dev_configure_mmio(&KSQ_dev_platform, __ksq_patch_KSQ_cpu_wrapper_physical_address.read(),
                         kWrapperSize);
  KSQ_dev_platform.cpu_physical_address = __ksq_patch_KSQ_cpu_physical_address.read();
  const KSQ_status status = _ksq_dev_control(&KSQ_dev_platform, KSQ_DEV_START);
  KSQ_CHECK(status == KSQ_ST_OK, "status == KSQ_ST_OK");
  KSQ_dev_cjq.set_may_sleep(0);
}

[[noreturn]] void dmashim_start() {
  start_devices();
  ignore(KSQ_mbi_endpoint_attach(kShimMailboxEndpoint, host_msg_callback, nullptr));
  _ksq_scheduler_init();
  ignore(KSQ_semaphore_init(&work));
  KSQ_enable_all_interrupts();
  ignore(KSQ_power_register_callback(dmashim_tunables_power_callback, nullptr));
  ignore(KSQ_power_register_callback(dmashim_power_callback, nullptr));
  ignore(KSQ_power_enable());
  ignore(KSQ_crashlog_register_handler(kCrashMessage, 0x101, dmashim_crashlog_writer, nullptr));
  ignore(KSQ_mbi_log_create(0, kLoggedMessages));
  KSQ_kdebug_settings.local_capacity = kTracedEvents;
  KSQ_kdebug_init();
  KSQ_kdebug_set_time_type();
  constexpr u32 kPriority = 15;
  KSQ_thread_create(
      "main", [](void*) {}, nullptr, nullptr, 0, kPriority);  // this context becomes the thread
  KSQ_mgmt_wait_for_services();
  dmashim_main_loop();
}
}  // namespace

void request_work() {
  has_work = true;
  ignore(KSQ_semaphore_signal(&work));
}

bool host_outbox_has_room() {
  if (!read<MailboxControl>(KSQ_DEV_WRAPPER_OUTBOX, kOutboxControl).full) return true;
  OutboxInterrupts interrupts;
  interrupts.room = 1;
  write(KSQ_DEV_WRAPPER_OUTBOX, interrupts);
  return false;
}

extern "C" int main() { dmashim_start(); }
