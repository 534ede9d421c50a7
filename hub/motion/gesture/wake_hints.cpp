// Service "wakehint": the gesture service reports here that the wearer is about to look at the watch. Clients that have
// to prepare for this do not need to evaluate gestures themselves. Services also record here what keeps the image
// awake; the host receives these statistics.
#include "hub/framework/services/aggregate_dictionary.h"
#include "hub/framework/services/reply.h"
#include "hub/framework/services/table.h"
#include "hub/sensors/kinds/descriptor.h"
#include "hub/sensors/samples.h"

namespace {
class WakeHintService final : public HMXService {
 public:
  IoStatus init(RunLoop& main) override {
    extensions.append(&counts_);
    return HMXService::init(main);
  }
  IoStatus getReportDescriptor(Writer& out) override {
    constexpr u8 kUsage = 0xFF;
    return HMX_reply(out, sensor_descriptor(kSensorUsagePage, kUsage, 1));
  }
  void endpointPowerChanged(HMXEndpoint&, bool on) override {
    if (on) counts_.send_entries();
  }

 private:
  AggregateDictionaryExtension counts_{*this};
};
constinit WakeHintService hints;
}  // namespace

SERVICE(wake_hint, hints);
