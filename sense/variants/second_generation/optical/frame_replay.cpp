// Replays a frame that the host sends back: the algorithms process it like a new one.
#include "sense/optical/host/frame_container.h"
#include "sense/optical/host/replay.h"
#include "sense/optical/switching/algorithm_switch.h"
#include "sense/variants/second_generation/bexite/bexite_pri.h"
#include "sense/variants/second_generation/optical/data_layer.h"

namespace {
SecondGenerationFrame replayed;
volatile bool waits;
}  // namespace

IoStatus optical_replay(std::span<const u8> container) {
  constexpr u32 kAllKinds = 1 << kSampleSection | 1 << kMotionSection | 1 << kFrameContextSection |
                            1 << kSecondGenerationSampleCodeSection;
  if (!optical_override.is_active || waits) return IoStatus::error;
  replayed = {};
  const auto read = [](const FrameSection& head, Reader records) {
    return read_common_section(head, records, replayed);
  };
  if (read_container(container, read) != kAllKinds) return IoStatus::bad_argument;
  for (OpticalSample& sample : replayed.sample) sample.status |= kFrameIsReplayed;
  waits = true;
  bexite_pri.wake();
  return IoStatus::ok;
}

// Runs on the algorithms' thread.
void optical_run_replay() {
  if (!waits) return;
  optical_dal_process(&replayed);
  waits = false;
}
