// image: hubfw/devices.cpp hubfw/endpoints.cpp hubfw/patches.cpp hubfw/regions.cpp
// image: APPLICATION hub KERNEL release INIT_STACK 8192 HEAP 1048576 SEGMENTS images/hubfw/segments.ld
// image: TABLES _hmx_service __qvrevent _hmx_endpoint
// The always-on image with a test service, through which the host uses audio blocks that no node needs.
#include "hub/audio/drivers/mca/stream.h"
#include "hub/framework/services/registry.h"
#include "tests/hub/audio/drivers.h"

namespace {
constexpr mca::StreamMasterClock kMasterClock{
    .clock = 'mck1', .source = 'plla', .pins = 0, .frequency = 24'000'000};
constexpr mca::StreamClock kClock{.generator = 'ckg1', .source = 0, .divisor = 2, .pins = 2};
constexpr mca::StreamFrameFormat kFrames{
    .generator = 'syn1', .source = 'ckg1', .flags = {1, 1}, .phases = {1, 249}};
constexpr mca::StreamUnit kUnits[] = {
    {.unit = 'mc1a', .transmits = true, .pins = 2, .bits = 24, .channels = 3},
    {.unit = 'mc1b', .pins = 1, .bits = 16, .channels = 1},
};
constexpr mca::Stream kStream{&kMasterClock, &kClock, &kFrames, kUnits};
constinit MCAStream stream(kStream);

IoStatus operate(Component& component, ComponentOperation operation, Bytes configuration) {
  switch (operation) {
    case ComponentOperation::find: return IoStatus::ok;
    case ComponentOperation::power_on: return component.powerEnable(true);
    case ComponentOperation::power_off: return component.powerEnable(false);
    case ComponentOperation::set_up: return component.apply_or_clear_configuration(true, configuration);
    case ComponentOperation::clear: return component.clearConfig();
    case ComponentOperation::enable: return component.enable(true);
    case ComponentOperation::disable: return component.enable(false);
  }
  return IoStatus::bad_argument;
}

class Drivers final : public HMXService {
 public:
  // Accepts all properties, because the host sends its settings to all services.
  IoStatus setProperty(u32, Bytes, Client) override { return IoStatus::ok; }

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    Reader reader(data);
    switch (code) {
      case kUseComponent: {
        const auto request = reader.read<ComponentRequest>();
        Component* component = nullptr;
        const IoStatus status = Component::getComponent(request.id, request.type, component);
        return status == IoStatus::ok
                   ? operate(*component, request.operation, reader.read_bytes(reader.remaining()))
                   : status;
      }
      case kUseStream: {
        const bool on = reader.read<u32>();
        const IoStatus status = on ? stream.startData(true) : stream.enableSyncClocks(false);
        if (status != IoStatus::ok) return status;
        return on ? stream.enableSyncClocks(true) : stream.startData(false);
      }
      case kSendSamples:
        while (reader.remaining())
          if (const IoStatus status = mca::port_fifos[2].sender.write(reader.read<u32>());
              status != IoStatus::ok)
            return status;
        return IoStatus::ok;
      case kReceiveSamples:
        for (u32 left = reader.read<u32>(); left > 0; --left) {
          u32 word = 0;
          if (const IoStatus status = mca::port_fifos[3].receiver.read(word); status != IoStatus::ok)
            return status;
          out.write(word);
        }
        return IoStatus::ok;
      default: return HMXService::processCommand(code, data, out);
    }
  }
};
constinit Drivers drivers;
}  // namespace

HMXService* HMX_replacement_service(std::string_view name) { return name == "pressure" ? &drivers : nullptr; }
