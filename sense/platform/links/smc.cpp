#include "sense/platform/links/smc.h"

#include <algorithm>

#include "kernel/host/endpoint.h"
#include "sense/platform/devices.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/startup.h"
#include "sense/platform/timebase.h"

namespace {
constexpr u32 kManagementEndpointNumber = 34;
constexpr KSQ_endpoint_record kEndpoints[] = {{kManagementEndpointNumber, 4, 0, "cvl_smc"}, {}};
u32 route = KSQ_ANY_ROUTE;

struct {
  SaturatingCounter failed_sends, missing_answers, wrong_answers;
} counters;
static_assert(sizeof counters == 12);
u64 longest;

u32 send_and_receive(const smc_msg& message) {
  constexpr u32 kTimeout = 1'000'000;
  constexpr u64 kDone = 0xFF00;
  const _ksq_endpoint_handle handle = endpoint_handle(route, kManagementEndpointNumber);
  const auto fail = [](SaturatingCounter& reason) {
    ++reason;
    return 1;
  };
  u64 answer;
  // Discards late answers to earlier messages.
  while (KSQ_mbi_endpoint_receive_msg(handle, &answer, 0) == KSQ_ST_OK) {
  }
  if (message.type != 0 || KSQ_mbi_endpoint_send_msg(handle, message.word, 0) != KSQ_ST_OK)
    return fail(counters.failed_sends);
  if (KSQ_mbi_endpoint_receive_msg(handle, &answer, kTimeout) != KSQ_ST_OK)
    return fail(counters.missing_answers);
  return answer == kDone ? 0 : fail(counters.wrong_answers);
}

bool scm_comm_init() {
  comm_counters_set_region(kManagementCounters, counters);
  Mailbox& inbox = KSQ_dev_wrapper_iop_inbox0_cvl;
  Mailbox& outbox = KSQ_dev_wrapper_iop_inbox0_smc;
  return _ksq_mbi_route_create(&route, kEndpoints, &outbox, &inbox) == KSQ_ST_OK &&
         _ksq_mbi_route_set_enabled(route, true) == KSQ_ST_OK && KSQ_mbi_log_create(route) == KSQ_ST_OK &&
         _ksq_mbi_route_set_started(route, true) == KSQ_ST_OK;
}
}  // namespace

REGISTER_START(management_link, scm_comm_init);

u32 smc_ep_send_sync(const smc_msg* message) {
  const u64 start = microseconds_now();
  const u32 result = send_and_receive(*message);
  longest = std::max(longest, microseconds_now() - start);
  return result;
}

void smc_ep_send(u64 word) {
  ignore(KSQ_mbi_endpoint_send_msg(endpoint_handle(route, kManagementEndpointNumber), word, 0));
}

SmcReport smc_report() {
  return {longest, counters.failed_sends, counters.missing_answers, counters.wrong_answers};
}
