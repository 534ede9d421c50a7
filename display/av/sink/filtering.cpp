// Removes redundant elements: of those that are nearly equal, keeps the one with more information.
#include <algorithm>

#include "display/av/sink/sink.h"

namespace {
// Compares each element with those kept so far and stops at the first equivalent one.
// `isEquivalent` also reports through `replaces` whether the new element should win. A winner
// takes the place of the old element, so the order of first appearance is preserved.
template <typename Element>
PYXAVSink::List<Element> copy_filtered(const PYXAVSink::List<Element>& elements) {
  PYXAVSink::List<Element> kept;
  for (const auto& element : elements) {
    bool replaces = false;
    const auto equivalent =
        std::ranges::find_if(kept, [&](const auto& its) { return element->isEquivalent(*its, &replaces); });
    if (equivalent == kept.end())
      kept.push_back(element);
    else if (replaces)
      *equivalent = element;
  }
  return kept;
}
}  // namespace

PYXAVSink::List<PYXAVVideoColorElement> PYXAVSink::copyFilteredVideoColorElements(
    const List<PYXAVVideoColorElement>& elements) {
  return copy_filtered(elements);
}

// Filters the timings first, because merging them can give one timing nearly equal colour modes
// from two. The modes of each remaining timing are then filtered on their own, and finally all
// lists are joined in `combined`.
void PYXAVSink::copyFilteredVideoTimingElements() {
  filter_timings();
  colours = copyFilteredVideoColorElements(colours);
  audio_formats = copy_filtered(audio_formats);
  for (const auto& timing : timings) {
    List<PYXAVVideoColorElement> modes;
    // Entries that are not video colour elements are dropped from the timing's modes here.
    for (const auto& mode : timing->colorModes())
      if (auto* const colour = _ZLKDynamicCast<PYXAVVideoColorElement>(mode.get())) modes.push_back(colour);
    const auto array = ZLKArray::withCapacity(modes.size());
    for (const auto& mode : copyFilteredVideoColorElements(modes)) array->setObject(mode);
    timing->setColorModes(*array);
  }
  const auto append = [this](const auto& elements) {
    for (const auto& element : elements) combined.push_back(element);
  };
  append(timings);
  append(colours);
  append(audio_formats);
  append(channel_layouts);
  append(vendor_blocks);
}

// Other kinds of entries are skipped, and an empty array counts as valid.
bool PYXAVSink::allColorModesValid(const PYXAVVideoTimingElement& timing, const ZLKArray& modes) {
  for (const auto& mode : modes) {
    const auto* const colour = _ZLKDynamicCast<PYXAVVideoColorElement>(mode.get());
    if (colour && !validateVideoMode(timing, *colour, nullptr, kAvUpstream)) return false;
  }
  return true;
}

// Removes equivalent timings. Of two such timings, only the better one is kept, and it gets the colour modes of both.
// If it does not support all these modes, both timings are kept.
void PYXAVSink::filter_timings() {
  List<PYXAVVideoTimingElement> kept;
  const auto add = [&](const Ref<PYXAVVideoTimingElement>& timing) {
    SINK_DETAIL(*this, kAvSinkElements, "copyFilteredVideoTimingElements", "Added %llu",
                static_cast<unsigned long long>(timing->id()));
    kept.push_back(timing);
  };
  for (const auto& timing : timings) {
    bool replaces = false;
    const auto found =
        std::ranges::find_if(kept, [&](const auto& its) { return timing->isEquivalent(*its, &replaces); });
    if (found == kept.end()) {
      add(timing);
      continue;
    }
    // `*found` is replaced only at the end of the loop, because one of these references points to
    // the element it holds.
    PYXAVVideoTimingElement& better = replaces ? *timing : **found;
    PYXAVVideoTimingElement& worse = replaces ? **found : *timing;
    // Leaves in `worse` just the modes that `better` lacks. If `better` has A and B and `worse`
    // has B and C, only C is checked and merged. If C is not valid for `better`, both timings
    // stay, and `worse` keeps only C.
    if (worse.removeColorModesOf(better)) {
      if (!allColorModesValid(better, worse.colorModes())) {
        add(timing);
        continue;
      }
      better.mergeFrom(worse);
    }
    // Keeps the display's preference when the preferred timing is the one that is dropped.
    if (worse.isPreferred()) better.setPreferred(true, 0);
    // Otherwise `better` is already in `kept` and was updated in place.
    if (!replaces) continue;
    SINK_DETAIL(*this, kAvSinkElements, "copyFilteredVideoTimingElements", "Replaced %llu with %llu",
                static_cast<unsigned long long>((*found)->id()),
                static_cast<unsigned long long>(timing->id()));
    *found = timing;
  }
  timings = std::move(kept);
}
