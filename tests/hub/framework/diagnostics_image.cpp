// image: hubfw/devices.cpp hubfw/endpoints.cpp hubfw/patches.cpp hubfw/regions.cpp
// image: APPLICATION hub KERNEL release INIT_STACK 8192 HEAP 1048576 SEGMENTS images/hubfw/segments.ld
// image: TABLES _hmx_service __qvrevent _hmx_endpoint
// The always-on image with a test service that writes trace events, waits, and crashes on request.
#include "hub/framework/crash_log.h"
#include "hub/framework/profile/profiler.h"
#include "hub/framework/services/registry.h"
#include "hub/framework/sleep.h"
#include "hub/framework/trace/events.h"
#include "tests/hub/framework/diagnostics.h"

namespace {
class FaultyService final : public HMXService {
 public:
  // Accepts all properties, because the host sends its settings to all services.
  IoStatus setProperty(u32, Bytes, Client) override { return IoStatus::ok; }

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    Reader reader(data);
    switch (code) {
      case kTrace: {
        const auto event = reader.read<TracedEvent>();
        HMX_trace_event_filtered(event.level, event.code, event.time, 3, 4, 1, 2);
        return IoStatus::ok;
      }
      case kSelect: {
        const auto selection = reader.read<TraceSelection>();
        HMX_trace_wanted[selection.event_class] = selection.subclasses;
        return IoStatus::ok;
      }
      case kHaveFault: return on_fault_(reinterpret_cast<void*>(u64{kFaultContext})), IoStatus::ok;
      case kWaitTwice: {
        constexpr u32 kMilliseconds = 20;
        const u32 start = _ksq_power_sleep_count();
        HMX_sleep_ms(kMilliseconds);
        const u32 middle = _ksq_power_sleep_count();
        KSQ_scheduler_pause(kMilliseconds * 1000);
        out.write(middle - start);
        out.write(_ksq_power_sleep_count() - middle);
        return IoStatus::ok;
      }
      default: return HMXService::processCommand(code, data, out);
    }
  }

 private:
  void (*on_fault_)(void* context) = HMX_crash_on_fault;
};
constinit FaultyService faulty_service;
}  // namespace

HMXService* HMX_replacement_service(std::string_view name) {
  return name == "pressure" ? &faulty_service : nullptr;
}
const char* HMX_profile_configuration_text() { return "+6:1:5,c:2:7"; }
