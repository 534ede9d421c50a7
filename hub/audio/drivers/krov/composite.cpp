#include "hub/audio/drivers/krov/composite.h"

#include "hub/audio/drivers/in_order.h"
#include "hub/audio/drivers/krov/power.h"
#include "hub/audio/failure.h"
#include "hub/framework/log.h"

namespace krov {
namespace {
constexpr u32 kReceivers = 12, kSenders = 2;
constexpr auto kSources = [] {
  std::array<FrameSource, kReceivers + kSenders> sources{};
  for (u32 i = 0; i < sources.size(); ++i) sources[i] = {.frame_generator = i, .mode = i < kReceivers};
  return sources;
}();

bool check(bool holds, const char* condition) {
  const IoStatus status = holds ? IoStatus::ok : IoStatus::bad_argument;
  return driver_failure(Failed::condition, condition, status) == IoStatus::ok;
}
}  // namespace

constinit const CompositeConfiguration kCompositeConfiguration{kSources.data(), kSources.size()};
constinit Composite composite('hlcp', serial_receivers, std::span(serial_senders).first(kSenders),
                              {kSources.data(), kSources.size()});

template <typename Action>
IoStatus Composite::for_connects(Action action) const {
  for (u64 i = 0; i < count(); ++i)
    if (const IoStatus status = action(connect(i), i); status != IoStatus::ok) return status;
  return IoStatus::ok;
}

bool Composite::accepts(Bytes configuration) const {
  if (ConfiguredComponent::accepts(configuration)) return true;
  if (configuration.size() != sizeof(CompositeConfiguration))
    HMX_log(kLogError, "inConfigSize(%lu) (module) sizeof(KROVCompositeConnectConfig)(%lu) != 0",
            configuration.size(), sizeof(CompositeConfiguration));
  return false;
}
bool Composite::is_valid(const CompositeConfiguration& it) const {
  return it.sources && check(it.count == count(), "compositeCount == mKROVCompositeConnectCount");
}

bool Composite::matches(Bytes configuration) const {
  const auto other = Reader(configuration).read<CompositeConfiguration>();
  if (!other.sources || other.count != count()) return false;
  for (u64 i = 0; i < count(); ++i)
    if (!check(connect(i).isConfigMatch(bytes_of(other.sources[i])),
               "connect->isConfigMatch(config, configSize)"))
      return false;
  return true;
}

IoStatus Composite::perform_configure() {
  return for_connects([&](Connect& connect, u64 i) {
    const IoStatus status = connect.setConfig(bytes_of(settings_.sources[i]));
    return status == IoStatus::ok ? connect.configure() : status;
  });
}
IoStatus Composite::perform_deconfigure() {
  return for_connects([](Connect& connect, u64) { return connect.deConfigure(); });
}
IoStatus Composite::perform_clear_config() {
  return for_connects(
      [](Connect& connect, u64) { return connect.isConfigSet() ? connect.clearConfig() : IoStatus::ok; });
}

IoStatus Composite::perform_enable(bool on) {
  return enable_each(count(), on, [&](u64 i, bool on) { return connect(i).enable(on); });
}
IoStatus Composite::perform_power(bool on) {
  return enable_each(1 + count(), on, [&](u64 i, bool on) {
    return i ? connect(i - 1).powerEnable(on) : enable_power(Block::krov, on);
  });
}
IoStatus Composite::primeFIFO() {
  return for_connects([](Connect& connect, u64) { return connect.primeFIFO(); });
}
}  // namespace krov
