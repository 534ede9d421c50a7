// Converts between the clocks of the radio, the Bluetooth controller, and the hub, whose clock the host shares. The
// clocks of Bluetooth controller and hub are treated as one clock. Nevertheless, the Bluetooth controller's clock is
// monitored, and jumps are logged.
#pragma once
#include <optional>

#include "hub/framework/run_loops/run_loop.h"
#include "hub/ranging/clocks/time_sync_history.h"
#include "hub/ranging/protocol.h"
#include "hub/ranging/radio_message.h"

class RangingClocks {
 public:
  void init(RunLoop& run_loop, void (*on_timeout)(void* context), void* context);

  bool b_to_a_time(RangingClock from, RangingClock to, u64 time, u64& result) const;
  bool isTimeConversionReady() const;
  bool convertTimeRequest(const ConvertTimeCommandPacket& request, TimeConversionResult& result) const;

  void add_hub_time_pair(u64 radio, u64 hub);
  u64 last_radio_clock_value() const { return last_radio_time_; }

  // The Bluetooth controller and the radio observe the same event, but report it separately. These functions return the
  // pair once both times have arrived.
  struct RadioBluetoothTimePair {
    u64 radio, bluetooth;
  };
  std::optional<RadioBluetoothTimePair> add_radio_time(u64 ticks);
  std::optional<RadioBluetoothTimePair> add_bluetooth_time(u64 microseconds);
  void add_bluetooth_time_pair(const RadioBluetoothTimePair& pair) {
    bluetooth_.addTimeSyncEvent(pair.radio, pair.bluetooth);
  }

  void clear();  // must be called when the radio has restarted
  void set_verbose_logging(bool on);

 private:
  struct ClockState {
    u64 value, arrival;
    bool is_set;
  };
  struct PendingTimePair {
    ClockState radio, bluetooth;
  };
  static void _setPendingRadioTime(ClockState& side, u64 value);
  static bool _isPendingPairMatched(PendingTimePair& pair);
  std::optional<RadioBluetoothTimePair> pop_time_pair();
  void _onBluetoothTimeSyncTimeout();

  static constexpr double kMicrosecondsPerRadioTick = 1 / kRadioTicksPerMicrosecond;
  TimeSyncHistory hub_{"RH",
                       {kMicrosecondsPerRadioTick, {115'200'000, 3'000'000}, {384'000'000, 10'000'000}}};
  TimeSyncHistory bluetooth_{
      "RB", {kMicrosecondsPerRadioTick, {192'000'000, 5'000'000}, {384'000'000, 10'000'000}}};
  u64 last_radio_time_ = 0;
  PendingTimePair pending_{};
  TimerRunLoopEventSource bluetooth_timeout_{};
  void (*on_timeout_)(void* context) = nullptr;
  void* context_ = nullptr;
};
