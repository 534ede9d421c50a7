#include "hub/framework/endpoints/endpoint.h"

#include <cstring>

#include "hub/framework/endpoints/report_store.h"
#include "hub/framework/log.h"
#include "kernel/assert.h"

void HMXEndpoint::init(RunLoop&) { set_state(EndpointState::running); }

void HMXEndpoint::startAndWait(RunLoop& run_loop) {
  start(run_loop);
  run_loop.runUntil([this] { return is_ready_; });
}

void HMXEndpoint::enable_reports() {
  is_ready_ = true;
  adapter.ready();
}

void HMXEndpoint::handle_peer_restart() {
  const LockGuard guard(lock);
  ++generation_;
  report_store.remove_reports_of(*this, true);
}

_ksq_endpoint_handle HMXEndpoint::find_handle() const {
  for (const MailboxRoute* route = HMX_mailbox_routes; route->kind != EndpointKind::none; ++route)
    for (const KSQ_endpoint_record* record = route->endpoints; record->queue_depth; ++record)
      if (route->kind == kind && std::string_view(record->name) == name)
        return endpoint_handle(route->number, record->number);
  HMX_assert_fail_str(name);
}

void HMX_endpoint_forward_report(void* endpoint, const HMX_report& report) {
  switch (report.header.type) {
    case kInternalAccelerationSample:
    case kInternalPressureSample:
    case kInternalBasebandMessage: return;
  }
  const PayloadPart parts[] = {bytes_of(report.header), report.payload};
  (void)static_cast<HMXEndpoint*>(endpoint)->adapter.sendReport(report.from, report.flags >> 16, report.flags,
                                                                parts);
}

void HMX_endpoint_send_service_descriptor(HMXEndpoint& endpoint, ServiceRecord& service, u32 extra) {
  ServiceDescriptor descriptor{.id = service.id, .flags = service.flags, .extra = extra};
  std::strncpy(descriptor.name, service.name, sizeof descriptor.name - 1);
  const HMX_report_header header = HMX_report_header_init(kServiceDescriptor, sizeof descriptor);
  const PayloadPart parts[] = {bytes_of(header), bytes_of(descriptor)};
  (void)endpoint.adapter.sendReport(service, 16, kWriteNow, parts);
}

IoStatus HMX_endpoint_send(HMXEndpoint& endpoint, ServiceRecord& service,
                           std::span<const PayloadPart> parts) {
  return endpoint.adapter.sendReport(service, 0, 0, parts) ? IoStatus::ok : IoStatus::error;
}
