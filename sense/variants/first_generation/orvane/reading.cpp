#include "sense/variants/first_generation/orvane/reading.h"

#include <algorithm>
#include <cstring>

void OrvaneReading::parse(const OrvaneRawWords& frame) {
  time = frame.ticks();
  counter = frame.words[kFrameCounterIndex];
  std::copy_n(&frame.words[kFrameStatusIndex], 2, status);
  std::copy_n(&frame.words[kFrameMonitorsIndex], 3, monitors);
  std::memcpy(samples, &frame.words[kFrameSamplesIndex], sizeof samples);
}

bool OrvaneReading::check_status(OrvaneErrors& errors, bool is_started) const {
  const auto has = [&](u32 bit) { return (status[0] >> bit & 1) != 0; };
  const struct {
    bool happened;
    OrvaneErrorCounter error;
    bool is_bad = true;
  } kChecks[] = {
      {has(6), kUnknownStatusBit6},
      {(status[1] & 1) != 0, kUnknownSecondStatusBit0},
      {has(12), kUnknownStatusBit12},
      {has(13), kUnknownStatusBit13},
      {is_started && !(monitors[1] & 1), kMonitor1Bit0Missing},
      {is_started && !(monitors[2] & 1), kMonitor2Bit0Missing},
      {has(2), kUnknownStatusBit2},
      {has(1), kUnknownStatusBit1},
      {has(10), kUnknownStatusBit10},
      {has(11), kUnknownStatusBit11, false},
      {has(15), kUnknownStatusBit15, false},
  };
  bool is_good = true;
  for (const auto& [happened, error, is_bad] : kChecks) {
    if (!happened) continue;
    errors.count(error);
    is_good &= !is_bad;
  }
  return is_good;
}

namespace {
void count_monitored_slot_errors(OrvaneErrors& errors, OrvaneTag tag) {
  if (tag.saturated) errors.count(kMonitoredSlotSaturations);
  if (tag.error9) {
    errors.count(kUnknownTagBit9);
    errors.count(tag.saturated ? kUnknownTagBit9Saturated : kUnknownTagBit9Unsaturated);
  } else if (tag.saturated) {
    errors.count(kSaturatedWithoutUnknownTagBit9);
  }
}
}  // namespace

bool OrvaneReading::check_samples(OrvaneErrors& errors, const OrvaneSettings& settings,
                                  bool may_saturate) const {
  bool is_good = true;
  const OrvaneSettings::SlotPattern& pattern = settings.at(first().position);
  for (const OrvaneSample& sample : pattern.of(samples)) {
    const OrvaneTag tag{sample.tag};
    if (tag.is_error_free()) continue;
    const bool is_monitored = settings.slots[pattern.slots[tag.entry]].is_monitored;
    if (is_monitored && !may_saturate) count_monitored_slot_errors(errors, tag);
    if (!is_monitored && tag.saturated) errors.count(kUnmonitoredSlotSaturations);
    if (tag.error8) errors.count(kUnknownTagBit8);
    if (tag.error29) errors.count(kUnknownTagBit29);
    if (tag.error28) errors.count(kUnknownTagBit28);
    is_good &= !tag.error28;
  }
  return is_good;
}

void OrvaneReading::fill_record(const OrvaneSettings& settings, OrvaneFrame& record) const {
  const OrvaneSettings::SlotPattern& pattern = settings.at(first().position);
  record.time = time;
  record.period = settings.period;
  record.pattern = settings.pattern_of[first().position];
  record.slots = pattern.length;
  record.temperature = monitors[0];
  record.monitor = monitors[1] >> 2 & 1;
  add_samples(settings, 0, pattern.of(samples).size(), record);
}

void OrvaneReading::add_host_only_samples(const OrvaneSettings& settings, OrvaneFrame& record) const {
  const OrvaneSettings::SlotPattern& pattern = settings.at(first().position);
  add_samples(settings, pattern.of(samples).size(), kOrvaneSampleCount, record);
}

void OrvaneReading::add_samples(const OrvaneSettings& settings, std::size_t begin, std::size_t end,
                                OrvaneFrame& record) const {
  const OrvaneSettings::SlotPattern& pattern = settings.at(first().position);
  for (std::size_t i = begin; i < end; ++i) {
    const OrvaneTag tag{samples[i].tag};
    OrvaneSampleWithSettings& described = record.samples[i];
    described = settings.slots[pattern.slots[tag.entry]].samples[tag.sub];
    described.value = samples[i].value;
    described.tag = samples[i].tag;
  }
}
