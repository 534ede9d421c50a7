// What has happened to a sensor, for whoever examines a watch: when it was switched on and off, by whom, and whether its
// samples stopped coming. Some sensors have one, which they find by their name.
#pragma once
#include <array>
#include <string_view>

#include "hub/sensors/base/tagged_writer.h"

class FervonSensor;

class ComponentCheck {
 public:
  enum Event : u32 { kEnabled, kDisabled, kHostEnabled, kHostDisabled, kLockup, kRecovered, kNow, kEvents };

  constexpr explicit ComponentCheck(std::string_view name) : name(name) {}

  static ComponentCheck* find(std::string_view name, FervonSensor& sensor);  // now this sensor's; null: none

  void record(Event event, u64 time);
  void sampleSeen(u64 time);
  void print(Event event, TaggedWriter& out) const;
  void snapshot_registers();  // for a debugger

  const std::string_view name;
  bool ignores_gaps = false;  // somebody has changed the flow of data

 private:
  struct Entry {
    u64 time = 0, last_sample_time = 0;
    u32 samples = 0, deliveries_to_host = 0;
  };

  FervonSensor* sensor_ = nullptr;
  std::array<Entry, kEvents> entries_{};
  u64 last_sample_ = 0;
  bool is_locked_up_ = false;
  std::array<u16, 16> registers_{};
};

// Every sensor that has a check notes its chip's registers, before something stops the image.
void HMX_request_register_snapshot();
