// The clocks that ranging has to do with: the radio's, the Bluetooth controller's and the hub's own, which the host has, too.
// The last two count as one.
#pragma once
#include "hub/framework/run_loops/run_loop.h"
#include "hub/ranging/clocks/time_sync_history.h"
#include "hub/ranging/protocol.h"
#include "hub/ranging/radio_message.h"

class RangingClocks {
 public:
  void init(RunLoop& run_loop, void (*on_timeout)(void* context), void* context);

  bool b_to_a_time(RangingClock from, RangingClock to, u64 time, u64& result) const;
  bool isTimeConversionReady() const;
  bool convertTimeRequest(const ConvertTimeCommandPacket& request, ConvertedTime& result) const;

  void add_hub_pair(u64 radio, u64 hub);
  u64 last_radio_time() const { return last_radio_time_; }

  // The Bluetooth controller and the radio see the same moment, but tell of it separately. Whether both have.
  bool add_radio_time() { return see(radio_side_, bluetooth_side_); }
  bool add_bluetooth_time();

  void clear();  // the radio has restarted
  void set_log_verbose(bool on) { hub_.set_log_verbose(on); }

 private:
  struct Side {
    u64 arrival;
    bool is_there;
  };
  static bool see(Side& side, Side& other);
  void _onBluetoothTimeSyncTimeout();

  TimeSyncHistory hub_{{1 / kRadioTicksPerMicrosecond, {115'200'000, 3'000'000}, {384'000'000, 10'000'000}}};
  u64 last_radio_time_ = 0;
  Side radio_side_{}, bluetooth_side_{};
  TimerRunLoopEventSource bluetooth_timeout_{};
  void (*on_timeout_)(void* context) = nullptr;
  void* context_ = nullptr;
};
