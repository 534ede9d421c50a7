#include "hub/framework/routes.h"

namespace {
MailboxRoute* find(EndpointKind kind) {
  for (MailboxRoute* route = HMX_mailbox_routes; route->kind != EndpointKind::none; ++route)
    if (route->kind == kind) return route;
  return nullptr;
}
}  // namespace

const MailboxRoute* HMX_open_route(EndpointKind kind, Mailbox& outbox, Mailbox& inbox) {
  constexpr u32 kLoggedMessages = 16;
  MailboxRoute* const route = find(kind);
  if (!route || _ksq_mbi_route_create(&route->number, route->endpoints, &outbox, &inbox) != KSQ_ST_OK)
    return nullptr;
  ignore(_ksq_mbi_route_set_started(route->number, true));
  ignore(KSQ_mbi_log_create(route->number, kLoggedMessages));
  return _ksq_mbi_route_set_enabled(route->number, true) == KSQ_ST_OK ? route : nullptr;
}
