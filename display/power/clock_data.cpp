#include "display/power/clock_data.h"

#include "kit/log.h"

#define REQUIRE_DATA(condition, message) ZLK_ASSERT(condition, #condition, message)

namespace {
u32 number(const ZLKDictionary& dictionary, const char* key) {
  const auto* const value = _ZLKDynamicCast<ZLKNumber>(dictionary.getObject(key));
  return value ? static_cast<u32>(value->getValue()) : 0;
}

u32 pipe_of(const ZLKDictionary& configuration) {
  REQUIRE_DATA(configuration.getObject("pipe-idx"), "vid-clk-config pipe-idx not found");
  return number(configuration, "pipe-idx");
}

const ZLKDictionary& as_dictionary(const ZLKObject* element) {
  const auto* const dictionary = _ZLKDynamicCast<ZLKDictionary>(element);
  REQUIRE_DATA(dictionary, "timing index not found");
  return *dictionary;
}

// Returns the clock configuration that belongs to the pipe. A timing may contain several, for different pipes.
const ZLKDictionary& find_pipe_configuration(const ZLKDictionary& timing, u32 pipe) {
  const ZLKObject* const found = timing.getObject("vid-clk-config");
  if (const auto* const only = _ZLKDynamicCast<ZLKDictionary>(found)) {
    pipe_of(*only);
    return *only;
  }
  const auto* const all = _ZLKDynamicCast<ZLKArray>(found);
  const ZLKDictionary* chosen = nullptr;
  if (all) {
    REQUIRE_DATA(all->getCount(), "timing array size 0");
    for (const auto& element : *all) {
      const ZLKDictionary& candidate = as_dictionary(element.get());
      if (pipe_of(candidate) == pipe && !chosen) chosen = &candidate;
    }
  }
  REQUIRE_DATA(chosen, "vid-clk-config not found");
  return *chosen;
}

VideoClockEntry read_clock_entry(const ZLKDictionary& configuration, u16 pipe) {
  return {.pipe = pipe,
          .frequency = number(configuration, "vid-clk-freq"),
          .source = static_cast<u16>(number(configuration, "vid-ref-source")),
          .divider = number(configuration, "vid-clk-div"),
          .flags = number(configuration, "vid-flags"),
          .pll = {}};
}
}  // namespace

std::vector<VideoClockEntry> read_video_clocks(const ZLKDictionary& target, u16 pipe) {
  const ZLKDictionary* timing = nullptr;
  const ZLKArray* timings = nullptr;
  getVideoClockTimings(target, &timing, &timings);
  std::vector<VideoClockEntry> table;
  if (timing) {
    const ZLKDictionary& configuration = find_pipe_configuration(*timing, pipe);
    REQUIRE_DATA(pipe_of(configuration) == pipe, "vid-clk-config pipe-idx not match");
    table.push_back(read_clock_entry(configuration, pipe));
  }
  if (timings) {
    REQUIRE_DATA(timings->getCount(), "timing array size 0");
    for (const auto& element : *timings)
      if (const auto& configuration = find_pipe_configuration(as_dictionary(element.get()), pipe);
          pipe_of(configuration) == pipe)
        table.push_back(read_clock_entry(configuration, pipe));
    REQUIRE_DATA(!table.empty(), "_tableSize 0");
  }
  return table;
}

const ZLKDictionary* getVideoClockTimings(const ZLKDictionary& target, const ZLKDictionary** timing,
                                          const ZLKArray** timings) {
  const auto* const link = _ZLKDynamicCast<ZLKDictionary>(target.getObject("vid-link-data"));
  REQUIRE_DATA(link, "vid-link-data not found");
  if (*timing || *timings) return link;
  const ZLKObject* const found = link->getObject("timing");
  *timing = _ZLKDynamicCast<ZLKDictionary>(found);
  *timings = _ZLKDynamicCast<ZLKArray>(found);
  return link;
}
