// Several threads that often find the mailbox full, and wait for room with different time limits.
#include "kernel/core/interrupts.h"
#include "kernel/host/endpoint.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"
#include "kernel/threads/thread.h"
#include "tests/management/senders.h"

constinit const KSQ_endpoint_record KSQ_platform_mbi_config[] = {
    {KSQ_EP_MANAGEMENT, 8, 0, "management-ep"},
    {KSQ_EP_CRASHLOG, 8, 0, "crashlog-ep"},
    {KSQ_EP_SYSLOG, 129, 0, "syslog-ep"},
    {KSQ_EP_REPORT, 8, 0, "report-ep"},
    {32, 8, 0, "senders-ep"},
    {},
};

namespace {
constexpr u32 kTimeouts[kSenders] = {KSQ_WAIT_FOREVER, KSQ_WAIT_FOREVER, 30, 110, 370};  // microseconds

[[noreturn]] void send_often(void* argument) {
  SenderWord message;
  message.sender = static_cast<const u32*>(argument) - kTimeouts;
  for (;; KSQ_scheduler_pause(40)) {
    const u32 timeout = *static_cast<const u32*>(argument);
    if (KSQ_mbi_endpoint_send_msg(32, message.word, timeout) == KSQ_ST_OK)
      message.number = message.number + 1;
  }
}
}  // namespace

int main() {
  if (KSQ_dev_platform.start() != KSQ_ST_OK) return 1;
  KSQ_enable_all_interrupts();
  KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, 15);
  if (KSQ_power_enable() != KSQ_ST_OK) return 1;
  for (const u32& timeout : kTimeouts)
    KSQ_thread_create("sender", send_often, const_cast<u32*>(&timeout), nullptr, 2048, 15);
  for (;;) KSQ_scheduler_pause(1'000'000);
}
