// Simulated sensor chip for unit tests. It delivers the test's samples at the requested rate.
#pragma once
// needs: hub/sensors/base hub/sensors/kinds
#include <gtest/gtest.h>

#include "hub/native/framework.h"
#include "hub/sensors/base/sensor.h"

constexpr ChipSetting kFakeSampleIntervals[] = {{2'000'000, 0}, {20'000, 1}, {10'000, 2},
                                                {5'000, 3},     {2'500, 4},  {1'250, 5}};

template <typename Kind>
class FakeChip : public Kind {
 public:
  using Kind::Kind;

  virtual void measure(u64 time) = 0;

  IoStatus start(RunLoop& run_loop) override {
    this->setDeviceInfo(7, "maker", "played", "1");
    this->set_interval_table(kFakeSampleIntervals);
    timer_.template init<&FakeChip::measure_now>(this);
    run_loop.addEventSource(timer_);
    return IoStatus::ok;
  }
  IoStatus setEnabled(bool on) override {
    if (!on) timer_.stop();
    is_on = on;
    return status;
  }
  IoStatus configureRate(u32 interval, u32 latency, u32 mode, u32 secondary_interval) override {
    configured = {interval, latency, mode, secondary_interval};
    timer_.signal_every(interval);
    this->notifyStateChange(interval, interval, kSingleSamples);
    return status;
  }
  IoStatus readRegisters(u32 address, std::span<std::byte> out) override {
    for (std::byte& value : out) value = registers[address++ % registers.size()];
    return status;
  }
  IoStatus writeRegisters(u32 address, Bytes data) override {
    for (const std::byte value : data) registers[address++ % registers.size()] = value;
    return status;
  }

  struct ConfiguredChip {
    u32 interval, latency, mode, secondary_interval;
    bool operator==(const ConfiguredChip&) const = default;
  } configured{};
  bool is_on = false;
  IoStatus status = IoStatus::ok;  // status that the chip returns
  std::array<std::byte, 64> registers{};

 protected:
  ~FakeChip() = default;

 private:
  void measure_now() { measure(HMX_get_time()); }

  TimerRunLoopEventSource timer_{};
};

// Sets a property on behalf of another service or the host.
template <typename T>
IoStatus set_property(ServiceRecord* service, u32 key, const T& value, Client client) {
  return HMX_service_set_property(service, key, bytes_of(value), client);
}
template <typename T = u32>
T get_property(ServiceRecord* service, u32 key) {
  T value{};
  Writer out(std::span(reinterpret_cast<u8*>(&value), sizeof value));
  EXPECT_EQ(HMX_service_get_property(service, key, out, &value), IoStatus::ok) << key;
  EXPECT_EQ(out.used(), sizeof value) << key;
  return value;
}
