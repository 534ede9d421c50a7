// image: hubfw/devices.cpp hubfw/endpoints.cpp hubfw/patches.cpp hubfw/regions.cpp
// image: APPLICATION hub KERNEL release INIT_STACK 8192 HEAP 1048576 SEGMENTS images/hubfw/segments.ld
// image: TABLES _hmx_service __qvrevent _hmx_endpoint
// The always-on image with test services that publish numbers on request. Their endpoints differ in what they do with
// reports while the host sleeps.
#include "hub/framework/dram/client.h"
#include "hub/framework/services/reports.h"
#include "tests/hub/power/sleep.h"

namespace {
class Publisher final : public HMXService {
 public:
  // Publishes from a thread of its own, which can interrupt the main run loop at any time.
  IoStatus start(RunLoop&) override {
    constexpr u32 kStack = 4096, kPriority = 20;
    timer_.init<&Publisher::publish>(this);
    publishes_.init("publisher", nullptr, kStack, kPriority);
    publishes_.addEventSource(timer_);
    return HMX_dram_client_init(
        &dram_,
        [](void* calls) -> u32 {
          ++*static_cast<u32*>(calls);
          return 0;
        },
        &dram_calls_);
  }
  // Accepts all properties, because the host sends its settings to all services.
  IoStatus setProperty(u32, Bytes, Client) override { return IoStatus::ok; }

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    constexpr u32 kInterval = 10'000;
    if (code == kUseDram) return use_dram(Reader(data).read<u32>(), out);
    if (code != kPublish) return HMXService::processCommand(code, data, out);
    publication_ = Reader(data).read<Publication>();
    number_ = 0;
    timer_.signal_every(kInterval);
    return IoStatus::ok;
  }

 private:
  IoStatus use_dram(bool on, Writer& out) {
    out.write(dram_calls_);
    return on ? HMX_dram_client_run(&dram_) : HMX_dram_client_stop(&dram_);
  }

  void publish() {
    HMX_service_publish_data(record, publication_.flags, HMX_get_time(), bytes_of(number_));
    if (++number_ == publication_.count) timer_.stop();
  }

  RunLoop publishes_;
  TimerRunLoopEventSource timer_{};
  Publication publication_{};
  u32 number_ = 0;
  HMX_dram_client dram_;
  u32 dram_calls_ = 0;
};
constinit Publisher plain, keeping, remembering, filling;
}  // namespace

HMXService* HMX_replacement_service(std::string_view name) {
  if (name == "pressure") return &plain;
  if (name == "als") return &keeping;
  if (name == "sip-temp") return &filling;
  return name == "accel" ? &remembering : nullptr;
}
