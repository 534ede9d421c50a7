// Simulates the host's registry, which the display firmware reads and writes.
//
//   registry.shown["GXVDisplayRefresh"]["displayRefreshStep"].number
//   registry.numbers[{'PMUS', "Temperature"}] = 2500;
#pragma once
#include <map>

#include "host/display/link.h"
#include "host/display/property.h"

namespace host {

class DisplayRegistry {
 public:
  explicit DisplayRegistry(DisplayLink& link);

  // Objects that the firmware has published for the display or for services.
  std::map<std::string, Property> shown;
  std::map<std::pair<u32, std::string>, u64> numbers;  // numbers by service and key
  // Clock of the display pipe and pixel clock of the panel, in Hz.
  std::array<u64, 2> clocks{200'000'000, 17'500'000};
  std::map<std::string, std::vector<u32>> node;  // the display's configuration
  // Adds the durations that the firmware needs for normal mode, in which the display's own controller shows the frames.
  // Without them, the firmware never selects this mode.
  void set_frame_timing();
  static constexpr u32 kFramePeriod = 400'000;  // in ticks; 60 frames per second

 private:
  template <u32 code, typename Field>
  void register_object_call_handlers(DisplayLink& link);
  void register_number_property_calls(DisplayLink& link);
  void register_av_property_calls(DisplayLink& link);

  std::vector<std::byte> av_property_;  // the property that is being received piece by piece
};

// Reads an object in the compact form of display/registry/containers.h.
Property read_compact_object(std::span<const std::byte> bytes);

}  // namespace host
