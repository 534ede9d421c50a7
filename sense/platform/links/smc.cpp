#include "sense/platform/links/smc.h"

#include "kernel/host/endpoint.h"
#include "sense/platform/devices.h"
#include "sense/platform/startup.h"

namespace {
constexpr KSQ_endpoint_record kEndpoints[] = {{34, 4, 0, "cvl_smc"}, {}};
}

bool scm_comm_init() {
  Mailbox& inbox = KSQ_dev_wrapper_iop_inbox0_cvl;
  Mailbox& outbox = KSQ_dev_wrapper_iop_inbox0_smc;
  u32 route = KSQ_ANY_ROUTE;
  return _ksq_mbi_route_create(&route, kEndpoints, &outbox, &inbox) == KSQ_ST_OK &&
         _ksq_mbi_route_set_enabled(route, true) == KSQ_ST_OK && KSQ_mbi_log_create(route) == KSQ_ST_OK &&
         _ksq_mbi_route_set_started(route, true) == KSQ_ST_OK;
}

START(management_link, scm_comm_init);
