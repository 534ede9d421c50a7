// Records events of a sensor for diagnosis: when and by which client it was switched on and off, and whether its
// samples stopped. Only some sensors have a component check, which they find by name.
#pragma once
#include <array>
#include <string_view>

#include "hub/sensors/base/tagged_writer.h"

class FervonSensor;

class ComponentCheck {
 public:
  enum Event : u32 {
    kEnabled,
    kDisabled,
    kEnabledByHost,
    kDisabledByHost,
    kLockup,
    kRecovered,
    kRequested,
    kEventCount
  };

  constexpr explicit ComponentCheck(std::string_view name) : name(name) {}

  // Finds a component check by its name and assigns it to this sensor. Returns null if there is none.
  static ComponentCheck* find(std::string_view name, FervonSensor& sensor);

  void record(Event event, u64 time);
  void sampleSeen(u64 time);
  void print(Event event, TaggedWriter& out) const;
  void snapshot_registers();  // copies the chip's registers, for a memory dump

  const std::string_view name;
  bool ignores_gaps = false;  // a client has changed the data flow, so gaps are expected

 private:
  struct Entry {
    u64 time = 0, last_sample_time = 0;
    u32 samples = 0, deliveries_to_host = 0;
  };

  FervonSensor* sensor_ = nullptr;
  std::array<Entry, kEventCount> entries_{};
  u64 last_sample_ = 0;
  bool is_locked_up_ = false;
  std::array<u16, 16> registers_{};
};

// Requests all sensors with a component check to copy their chip's registers, so that a memory dump contains them.
void HMX_request_register_snapshot();
