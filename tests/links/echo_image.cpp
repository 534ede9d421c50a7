// image: KERNEL release
// Sends every record back, on one endpoint with the display's link format and one with the always-on processor's. While
// the host's ring is full, it waits.
#include <array>

#include "kernel/assert.h"
#include "kernel/core/interrupts.h"
#include "kernel/host/management.h"
#include "kernel/links/link_endpoint.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"

constinit const KSQ_endpoint_record KSQ_platform_mbi_config[] = {
    {KSQ_EP_MANAGEMENT, 8, 0, "management"},
    {KSQ_EP_CRASHLOG, 8, 0, "crashlog"},
    {32, 8, 0, "display"},
    {33, 8, 0, "hub"},
    {},
};

namespace {
struct Echo final : LinkEndpoint {
  using LinkEndpoint::LinkEndpoint;

  void deliver(const RingRecord& record) override {
    const PayloadPart parts[] = {record.payload};
    while (send(parts, record.interface, record.flags) == RingStatus::no_space) KSQ_scheduler_pause(100);
  }
};

constexpr LinkConfig::Rings kRings{.reads = 4096, .writes = 4096};
constinit Echo display({LinkHandshake::wait_for_ready, LinkActivation::controlled_by_both_sides, kRings},
                       {.layout = kHeaderEndsWithTag, .geometry = {4, 4}, .tag = kDisplayTag});
constinit Echo hub({LinkHandshake::send_ready, LinkActivation::controlled_by_client, kRings});
}  // namespace

int main() {
  KSQ_require(KSQ_dev_platform.start());
  KSQ_enable_all_interrupts();
  KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, 15);
  KSQ_require(KSQ_power_enable());
  KSQ_mgmt_wait_for_services();
  static KSQ_workloop workloops[2];
  for (KSQ_workloop& workloop : workloops)
    KSQ_require(KSQ_workloop_create(&workloop, "echo", nullptr, 4096, 20));
  KSQ_require(display.attach(32, workloops[0]));
  KSQ_require(hub.attach(33, workloops[1]));
  ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_STATE, KSQ_THRSTATE_SUSPENDED));
  return 0;
}
