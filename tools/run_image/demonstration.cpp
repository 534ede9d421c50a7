#include "tools/run_image/demonstration.h"

#include <map>

namespace {
std::map<std::string_view, Demonstration::Play>& demonstrations() {
  static std::map<std::string_view, Demonstration::Play> demonstrations;
  return demonstrations;
}
}  // namespace

Demonstration::Demonstration(std::string_view image, Play play) { demonstrations()[image] = play; }

Demonstration::Play Demonstration::find(std::string_view image) {
  const auto found = demonstrations().find(image);
  return found == demonstrations().end() ? nullptr : found->second;
}
