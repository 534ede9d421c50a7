// Sends a value on one endpoint when it is requested on another.
#include "kernel/core/interrupts.h"
#include "kernel/host/management.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"
#include "kernel/threads/terminator.h"
#include "kernel/threads/thread.h"
#include "tests/management/echoes.h"

constinit const KSQ_endpoint_record KSQ_platform_mbi_config[] = {
    {KSQ_EP_MANAGEMENT, 8, 1, "management-ep"},
    {KSQ_EP_CRASHLOG, 8, 1, "crashlog-ep"},
    {KSQ_EP_SYSLOG, 129, 1, "syslog-ep"},
    {KSQ_EP_REPORT, 8, 1, "report-ep"},
    {100, 8, 1, "far-ep"},
    {32, 8, 1, "request-ep"},
    {33, 8, 1, "echo-ep"},
    {},
};

namespace {
[[noreturn]] void serve(void*) {
  for (;;) {
    EchoRequest request;
    ignore(KSQ_mbi_endpoint_receive_msg(32, &request.word, KSQ_WAIT_FOREVER));
    const KSQ_status status =
        KSQ_mbi_endpoint_send_msg(33, request.value, request.waits ? KSQ_WAIT_FOREVER : 0);
    ignore(KSQ_mbi_endpoint_send_msg(32, status, KSQ_WAIT_FOREVER));
  }
}
}  // namespace

int main() {
  if (KSQ_dev_platform.start() != KSQ_ST_OK || KSQ_mbi_log_create(0, 64) != KSQ_ST_OK) return 1;
  KSQ_enable_all_interrupts();
  KSQ_thread_create("main", serve, nullptr, nullptr, 0, 15);
  if (KSQ_power_enable() != KSQ_ST_OK) return 1;
  KSQ_mgmt_wait_for_services();
  serve(nullptr);
}
