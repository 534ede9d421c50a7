#include "display/av/elements/element_array.h"

namespace {
constexpr struct {
  u16 width, height, group;
} kResolutions[] = {{640, 350, 1},    {640, 480, 2},    {640, 400, 2},    {720, 400, 2},    {720, 480, 2},
                    {768, 480, 2},    {800, 480, 2},    {848, 480, 2},    {852, 480, 2},    {853, 480, 2},
                    {854, 480, 2},    {800, 600, 3},    {1024, 600, 3},   {1024, 768, 5},   {1152, 768, 5},
                    {1280, 720, 19},  {1280, 768, 5},   {1280, 800, 5},   {1366, 760, 5},   {1360, 768, 5},
                    {1366, 768, 5},   {1152, 864, 6},   {1440, 900, 6},   {1600, 900, 20},  {1440, 960, 7},
                    {1280, 960, 7},   {1280, 1024, 8},  {1400, 1050, 9},  {1680, 1050, 9},  {1600, 1200, 10},
                    {1920, 1080, 21}, {2560, 1080, 22}, {3840, 1080, 23}, {1920, 1200, 10}, {2048, 1152, 11},
                    {2048, 1536, 13}, {2304, 1440, 24}, {2560, 1440, 24}, {2560, 1600, 13}, {2880, 1800, 12},
                    {3200, 1800, 25}, {3440, 1440, 26}, {3840, 1600, 27}, {3840, 2160, 28}, {3840, 2400, 15},
                    {4096, 2160, 29}, {4096, 2304, 29}, {5120, 2160, 30}, {5120, 2880, 30}};

u32 resolution_class(
    const PYXAVVideoTimingElement& timing) {  // returns the resolution class, or 0 if there is none
  for (const auto& [width, height, group] : kResolutions)
    if (timing.active(0) == width && timing.active(1) == height) return group;
  return 0;
}
}  // namespace

template <typename Matches>
bool PYXAVElementArray::has_matching_element(Matches matches) const {
  bool is_found = false;
  iterateObjects([&](ZLKObject& object) {
    const auto* const timing = _ZLKDynamicCast<PYXAVVideoTimingElement>(&object);
    is_found = timing && matches(*timing);
    return is_found;
  });
  return is_found;
}

bool PYXAVElementArray::hasSameRefreshRate(const PYXAVVideoTimingElement& timing) const {
  return has_matching_element([&](auto& its) { return its.syncRate(1) == timing.syncRate(1); });
}
bool PYXAVElementArray::hasSameAspectRatio(const PYXAVVideoTimingElement& timing) const {
  return has_matching_element([&](auto& its) { return its.aspectRatio() == timing.aspectRatio(); });
}
bool PYXAVElementArray::hasSameActiveSize(const PYXAVVideoTimingElement& timing) const {
  return has_matching_element(
      [&](auto& its) { return its.active(0) == timing.active(0) && its.active(1) == timing.active(1); });
}
bool PYXAVElementArray::hasSameResolutionClass(const PYXAVVideoTimingElement& timing) const {
  const u32 group = resolution_class(timing);
  return group && has_matching_element([&](auto& its) { return resolution_class(its) == group; });
}
bool PYXAVElementArray::hasSlowerElement(const PYXAVVideoTimingElement& timing) const {
  return has_matching_element([&](auto& its) { return its.activePixelRate() < timing.activePixelRate(); });
}
