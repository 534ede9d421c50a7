#include "hub/audio/drivers/krov/composite.h"

#include "hub/audio/drivers/in_order.h"
#include "hub/audio/drivers/krov/power.h"
#include "hub/audio/failure.h"
#include "hub/framework/log.h"

namespace krov {
namespace {
constexpr u32 kSerialReceiverCount = 12, kSerialSenderCount = 2;
constexpr auto kFrameSources = [] {
  std::array<FrameSource, kSerialReceiverCount + kSerialSenderCount> sources{};
  for (u32 i = 0; i < sources.size(); ++i)
    sources[i] = {.frame_generator = i, .mode = i < kSerialReceiverCount};
  return sources;
}();

bool check(bool holds, const char* condition) {
  const IoStatus status = holds ? IoStatus::ok : IoStatus::bad_argument;
  return log_driver_failure(FailureKind::condition, condition, status) == IoStatus::ok;
}
}  // namespace

constinit const CompositeConnectionConfiguration kAmplifierFifoConnectionConfig{kFrameSources.data(),
                                                                                kFrameSources.size()};
constinit CompositeConnection composite('hlcp', serial_receivers,
                                        std::span(serial_senders).first(kSerialSenderCount),
                                        {kFrameSources.data(), kFrameSources.size()});

template <typename Action>
IoStatus CompositeConnection::for_each_connection(Action action) const {
  for (u64 i = 0; i < count(); ++i)
    if (const IoStatus status = action(connection(i), i); status != IoStatus::ok) return status;
  return IoStatus::ok;
}

bool CompositeConnection::accepts_configuration(Bytes configuration) const {
  if (ConfiguredComponent::accepts_configuration(configuration)) return true;
  if (configuration.size() != sizeof(CompositeConnectionConfiguration))
    HMX_log(kLogAudioError, "inConfigSize(%lu) (module) sizeof(KROVCompositeConnectConfig)(%lu) != 0",
            configuration.size(), sizeof(CompositeConnectionConfiguration));
  return false;
}
bool CompositeConnection::is_valid(const CompositeConnectionConfiguration& configuration) const {
  return configuration.sources &&
         check(configuration.count == count(), "compositeCount == mKROVCompositeConnectCount");
}

bool CompositeConnection::matches_configuration(Bytes configuration) const {
  const auto other = Reader(configuration).read<CompositeConnectionConfiguration>();
  if (!other.sources || other.count != count()) return false;
  for (u64 i = 0; i < count(); ++i)
    if (!check(connection(i).isConfigMatch(bytes_of(other.sources[i])),
               "connect->isConfigMatch(config, configSize)"))
      return false;
  return true;
}

IoStatus CompositeConnection::perform_configure() {
  return for_each_connection([&](FifoConnection& connection, u64 i) {
    const IoStatus status = connection.setConfig(bytes_of(settings_.sources[i]));
    return status == IoStatus::ok ? connection.configure() : status;
  });
}
IoStatus CompositeConnection::perform_deconfigure() {
  return for_each_connection([](FifoConnection& connection, u64) { return connection.deConfigure(); });
}
IoStatus CompositeConnection::perform_clear_config() {
  return for_each_connection([](FifoConnection& connection, u64) {
    return connection.isConfigSet() ? connection.clearConfig() : IoStatus::ok;
  });
}

IoStatus CompositeConnection::perform_enable(bool on) {
  return switch_all_parts_or_none(count(), on, [&](u64 i, bool on) { return connection(i).enable(on); });
}
IoStatus CompositeConnection::set_hardware_powered(bool on) {
  return switch_all_parts_or_none(1 + count(), on, [&](u64 i, bool on) {
    return i ? connection(i - 1).powerEnable(on) : enable_power(ClockBlockId::krov, on);
  });
}
IoStatus CompositeConnection::primeFIFO() {
  return for_each_connection([](FifoConnection& connection, u64) { return connection.primeFIFO(); });
}
}  // namespace krov
