// The host's registry as the display firmware fills and reads it.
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

  std::map<std::string, Property> shown;               // by the display, or for a service of its
  std::map<std::pair<u32, std::string>, u64> figures;  // of services
  std::array<u64, 2> clocks{200'000'000, 17'500'000};  // Hz: of the display pipe, and of the panel's pixels
  std::map<std::string, std::vector<u32>> node;        // what is configured for the display

 private:
  template <u32 code, typename Field>
  void take_objects(DisplayLink& link);
  void take_figures(DisplayLink& link);
  void take_av_properties(DisplayLink& link);

  std::vector<std::byte> av_property_;  // that is under way
};

// In the compact form (display/registry/containers.h)
Property read_compact_object(std::span<const std::byte> bytes);

}  // namespace host
