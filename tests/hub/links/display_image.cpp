// image: hubfw/devices.cpp hubfw/endpoints.cpp hubfw/patches.cpp hubfw/regions.cpp
// image: APPLICATION hub KERNEL release INIT_STACK 8192 HEAP 1048576 SEGMENTS images/hubfw/segments.ld
// image: TABLES _hmx_service __qvrevent _hmx_endpoint
// The always-on image with a simulated service that reports numbers to the display.
#include "hub/framework/endpoints/table.h"
#include "tests/hub/links/display.h"

namespace {
class FakeControl final : public HMXService {
 public:
  IoStatus setProperty(u32 key, Bytes data, Client client) override {
    if (key != kUseMemory) return HMXService::setProperty(key, data, client);
    if (!display_memory.set_peer_memory(Reader(data).read<u64>(), kDisplayMemory, 0))
      return IoStatus::bad_argument;
    display_endpoint.adapter.connect(*record, record->id);
    display_endpoint.start(HMX_main_runloop);
    return IoStatus::ok;
  }

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    if (code != kSendToDisplay) return HMXService::processCommand(code, data, out);
    const HMX_report_header header = HMX_report_header_init(kSensorData, data.size());
    return HMX_endpoint_send(display_endpoint, *record, std::array{bytes_of(header), data});
  }
};
constinit FakeControl control;
}  // namespace

HMXService* HMX_replacement_service(std::string_view name) {
  return name == "pyx-control" ? &control : nullptr;
}
