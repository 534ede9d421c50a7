// The host's registry, which the display firmware reads and writes.
//
//   registry.shown["GXVDisplayRefresh"]["displayRefreshStep"].number
//   registry.figures[{'PMUS', "Temperature"}] = 2500;
#pragma once
#include <map>

#include "host/display/link.h"
#include "host/display/property.h"

namespace host {

class DisplayRegistry {
 public:
  explicit DisplayRegistry(DisplayLink& link);

  std::map<std::string, Property> shown;               // objects published by the display or its services
  std::map<std::pair<u32, std::string>, u64> figures;  // numbers by service and key
  // In Hz: clock of the display pipe, and the panel's pixel clock.
  std::array<u64, 2> clocks{200'000'000, 17'500'000};
  std::map<std::string, std::vector<u32>> node;  // the display's configuration

 private:
  template <u32 code, typename Field>
  void take_objects(DisplayLink& link);
  void take_figures(DisplayLink& link);
  void take_av_properties(DisplayLink& link);

  std::vector<std::byte> av_property_;  // the property that is being received piece by piece
};

// Reads an object in the compact format (display/registry/containers.h).
Property read_compact_object(std::span<const std::byte> bytes);

}  // namespace host
