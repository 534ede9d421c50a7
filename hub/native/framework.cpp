#include "hub/native/framework.h"

#include <cstdarg>
#include <cstdio>

#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/log.h"
#include "kernel/native/processor.h"
#include "kernel/native/stopped.h"

std::vector<NativeReport> native_reports;
std::vector<std::string> native_log;

void HMX_log_line(u32, const char*, u32, const char* format, ...) {
  char line[256];
  std::va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(line, sizeof line, format, arguments);
  va_end(arguments);
  native_log.emplace_back(line);
}
IoStatus HMX_failure(IoStatus status, const char*, u32) { return status; }
IoStatus HMX_log_rejected_request(const char* service, const char* what, u32 number, IoStatus status) {
  native_log.push_back(std::string(service) + " refuses " + what + ' ' + std::to_string(number));
  return status;
}
void HMX_assert_fail(u64 value, const char*, u32) { throw Stopped(std::to_string(value)); }
void HMX_assert_fail_str(const char* text, const char*, u32) { throw Stopped(text); }

namespace {
class NativeServiceAdapter final : public EndpointAdapter {
 public:
  constexpr explicit NativeServiceAdapter(HMXEndpoint& endpoint) : EndpointAdapter(endpoint) {}

  void receive(u32, Bytes) override {}
  bool sendReport(const ServiceRecord& service, u32, u32 flags, std::span<const PayloadPart> parts) override {
    std::vector<std::byte> message;
    for (const PayloadPart part : parts) message.insert(message.end(), part.begin(), part.end());
    for (Reader reader(message); reader.remaining();) {
      const auto header = reader.read<HMX_report_header>();
      const Bytes payload = reader.read_bytes(header.size);
      native_reports.push_back({service.name, header, {payload.begin(), payload.end()}, flags});
    }
    return true;
  }
};

class NativeEndpoint final : public HMXEndpoint {
 public:
  constexpr NativeEndpoint() : HMXEndpoint({.name = "native"}, adapter_), adapter_(*this) {}

  void start(RunLoop&) override {}
  bool enqueueReport(u32, std::span<const PayloadPart>, u32, u32) override { return true; }

 private:
  NativeServiceAdapter adapter_;
};
constinit NativeEndpoint host;
}  // namespace

void HMXEndpoint::init(RunLoop&) {}
void EndpointAdapter::stateChanged(EndpointState) {}

void HMX_endpoint_send_service_descriptor(HMXEndpoint&, ServiceRecord&, u32) {}
void HMX_endpoint_forward_report(void*, const HMX_report& report) {
  native_reports.push_back(
      {report.from.name, report.header, {report.payload.begin(), report.payload.end()}, report.flags});
}

void native_start_services() {
  static bool is_done = false;
  if (std::exchange(is_done, true)) return;
  constexpr u32 kBelowTest = kTestThreadPriority - 1;
  native_start_threads();
  HMX_main_runloop.init("main", nullptr, 256, kBelowTest);
  HMX_main_runloop.call([] {
    _hmx_services_init_all();
    _hmx_services_probe_all();
    _hmx_services_select_and_start();
    for (ServiceRecord* const service : HMX_lookup_table()) {
      service->service().endpointNotificationCallback(host, EndpointEvent::attached, {});
      service->service().endpointNotificationCallback(host, EndpointEvent::opened, {});
    }
    _hmx_services_system_ready();
  });
}

void native_run_for(u64 microseconds) { KSQ_scheduler_pause(static_cast<u32>(microseconds)); }
