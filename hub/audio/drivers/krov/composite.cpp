#include "hub/audio/drivers/krov/composite.h"

#include "hub/audio/drivers/in_order.h"
#include "hub/audio/drivers/krov/power.h"
#include "hub/audio/failure.h"
#include "hub/framework/log.h"

namespace krov {
namespace {
constexpr u32 kReceiverCount = 12, kSenderCount = 2;
constexpr auto kFrameSources = [] {
  std::array<FrameSource, kReceiverCount + kSenderCount> sources{};
  for (u32 i = 0; i < sources.size(); ++i) sources[i] = {.frame_generator = i, .mode = i < kReceiverCount};
  return sources;
}();

bool check(bool holds, const char* condition) {
  const IoStatus status = holds ? IoStatus::ok : IoStatus::bad_argument;
  return driver_failure(FailureKind::condition, condition, status) == IoStatus::ok;
}
}  // namespace

constinit const CompositeConfiguration kCompositeConfiguration{kFrameSources.data(), kFrameSources.size()};
constinit CompositeConnect composite('hlcp', serial_receivers, std::span(serial_senders).first(kSenderCount),
                                     {kFrameSources.data(), kFrameSources.size()});

template <typename Action>
IoStatus CompositeConnect::for_each_connect(Action action) const {
  for (u64 i = 0; i < count(); ++i)
    if (const IoStatus status = action(connect(i), i); status != IoStatus::ok) return status;
  return IoStatus::ok;
}

bool CompositeConnect::accepts_configuration(Bytes configuration) const {
  if (ConfiguredComponent::accepts_configuration(configuration)) return true;
  if (configuration.size() != sizeof(CompositeConfiguration))
    HMX_log(kLogError, "inConfigSize(%lu) (module) sizeof(KROVCompositeConnectConfig)(%lu) != 0",
            configuration.size(), sizeof(CompositeConfiguration));
  return false;
}
bool CompositeConnect::is_valid(const CompositeConfiguration& configuration) const {
  return configuration.sources &&
         check(configuration.count == count(), "compositeCount == mKROVCompositeConnectCount");
}

bool CompositeConnect::matches_configuration(Bytes configuration) const {
  const auto other = Reader(configuration).read<CompositeConfiguration>();
  if (!other.sources || other.count != count()) return false;
  for (u64 i = 0; i < count(); ++i)
    if (!check(connect(i).isConfigMatch(bytes_of(other.sources[i])),
               "connect->isConfigMatch(config, configSize)"))
      return false;
  return true;
}

IoStatus CompositeConnect::perform_configure() {
  return for_each_connect([&](Connect& connect, u64 i) {
    const IoStatus status = connect.setConfig(bytes_of(settings_.sources[i]));
    return status == IoStatus::ok ? connect.configure() : status;
  });
}
IoStatus CompositeConnect::perform_deconfigure() {
  return for_each_connect([](Connect& connect, u64) { return connect.deConfigure(); });
}
IoStatus CompositeConnect::perform_clear_config() {
  return for_each_connect(
      [](Connect& connect, u64) { return connect.isConfigSet() ? connect.clearConfig() : IoStatus::ok; });
}

IoStatus CompositeConnect::perform_enable(bool on) {
  return enable_each(count(), on, [&](u64 i, bool on) { return connect(i).enable(on); });
}
IoStatus CompositeConnect::perform_power(bool on) {
  return enable_each(1 + count(), on, [&](u64 i, bool on) {
    return i ? connect(i - 1).powerEnable(on) : enable_power(ClockBlockId::krov, on);
  });
}
IoStatus CompositeConnect::primeFIFO() {
  return for_each_connect([](Connect& connect, u64) { return connect.primeFIFO(); });
}
}  // namespace krov
