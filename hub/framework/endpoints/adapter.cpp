#include "hub/framework/endpoints/adapter.h"

#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/log.h"

namespace {
HostPowerState to_host_power(EndpointState state) {
  switch (state) {
    case EndpointState::running: return HostPowerState::on;
    case EndpointState::starting: return HostPowerState::waking;
    case EndpointState::stopping:
    case EndpointState::quiescing: return HostPowerState::going_to_sleep;
    default: return HostPowerState::off;
  }
}
}  // namespace

void EndpointAdapter::connect(ServiceRecord& service, u32 id) {
  Connection** last = &connections_;
  for (; *last; last = &(*last)->next)
    if (&(*last)->service == &service || (*last)->id == id) HMX_assert_fail_str("bad endpoint connection");
  *last = new Connection{service, id};
}

void EndpointAdapter::notify_services(EndpointEvent event, HostPowerState power) {
  for (const Connection* at = connections_; at; at = at->next) {
    HMXService& service = at->service.service();
    service.run_loop->run([&service, &endpoint = endpoint_, event, power] {
      service.endpointNotificationCallback(endpoint, event, power);
    });
  }
}
void EndpointAdapter::ready() { notify_services(EndpointEvent::opened); }
void EndpointAdapter::stateChanged(EndpointState state) {
  notify_services(EndpointEvent::power, to_host_power(state));
}
