// Replays a frame that the host sends back: the algorithms process it like a new one.
#include <memory>

#include "sense/optical/host/frame_container.h"
#include "sense/optical/host/replay.h"
#include "sense/optical/switching/algorithm_switch.h"
#include "sense/variants/first_generation/optical/algorithm_runs.h"
#include "sense/variants/first_generation/orvane/orvane_pri.h"

namespace {
OpticalFrame replayed;
volatile bool waits;

bool read_section(const FrameSection& head, Reader records) {
  switch (head.kind) {
    case kTemperatureSection:
      replayed.temperature_section = head;
      replayed.temperature = records.read<s32>();
      return head.count == 1 && !records.failed();
    case kLightPowerSection:
      replayed.power_section = head;
      replayed.power = records.read<LightPower>();
      return head.count == 1 && !records.failed();
    default: return read_common_section(head, records, replayed);
  }
}
}  // namespace

IoStatus optical_replay(std::span<const u8> container) {
  constexpr u32 kAllKinds = 1 << kSampleSection | 1 << kMotionSection | 1 << kFrameContextSection |
                            1 << kFirstGenerationSampleCodeSection | 1 << kTemperatureSection |
                            1 << kLightPowerSection;
  if (!optical_override.is_active || waits) return IoStatus::error;
  std::construct_at(&replayed);
  if (read_container(container, read_section) != kAllKinds) return IoStatus::bad_argument;
  for (OpticalSample& sample : replayed.sample) sample.status |= kFrameIsReplayed;
  waits = true;
  orvane_pri.wake();
  return IoStatus::ok;
}

// Runs on the algorithms' thread.
void optical_run_replay() {
  if (!waits) return;
  hw_arbiter_run_lists(&replayed);
  waits = false;
}
