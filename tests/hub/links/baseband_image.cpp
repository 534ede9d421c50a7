// image: hubfw/devices.cpp hubfw/endpoints.cpp hubfw/patches.cpp hubfw/regions.cpp
// image: APPLICATION hub KERNEL release INIT_STACK 8192 HEAP 1048576 SEGMENTS images/hubfw/segments.ld
// image: TABLES _hmx_service __qvrevent _hmx_endpoint
// The always-on image with a simulated motion service that communicates with the baseband.
#include <algorithm>

#include "hub/framework/services/reports.h"
#include "tests/hub/links/baseband.h"

namespace {
class FakeMotion final : public HMXService {
 public:
  void systemReady(RunLoop&) override { baseband_ = HMX_service_find_by_name("baseband"); }

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    switch (code) {
      case kSendRequest:
        return HMX_service_write_data_with_reply(baseband_, 0, data, this, {report_answer, this, 7});
      case kSendReport:
        HMX_service_publish(record, kInternalBasebandMessage, 0, 0, data);
        return IoStatus::ok;
      default: return HMXService::processCommand(code, data, out);
    }
  }

  // Answers a request of the baseband with the last byte of that request.
  IoStatus writeData(u32, Bytes data, Client, const WriteReply* reply) override {
    reply->function(reply->context, reply->argument, data.last(1), 0);
    return IoStatus::ok;
  }

 private:
  static void report_answer(void* self, u64 argument, Bytes answer, u32) {
    if (argument == 7) HMX_service_publish_data(static_cast<FakeMotion*>(self)->record, 0, 0, answer);
  }

  ServiceRecord* baseband_ = nullptr;
};
constinit FakeMotion motion;
}  // namespace

HMXService* HMX_replacement_service(std::string_view name) { return name == "qvra" ? &motion : nullptr; }
