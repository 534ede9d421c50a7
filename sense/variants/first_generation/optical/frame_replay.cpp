// The host sends back a frame that it has got, and the algorithms take it for a new one.
#include <algorithm>

#include "common/reader.h"
#include "kernel/threads/semaphore.h"
#include "sense/optical/host/replay.h"
#include "sense/optical/switching/algorithm_switch.h"
#include "sense/variants/first_generation/optical/algorithm_runs.h"
#include "sense/variants/first_generation/orvane/orvane_pri.h"

namespace {
constexpr u32 kContainerHead = 15;  // its last byte is the number of sections
OpticalFrame replayed;
volatile bool waits;

template <typename Record, std::size_t n>
bool take_records(Reader& records, const FrameSection& head, Record (&to)[n]) {
  if (head.count > n) return false;
  for (u32 i = 0; i < head.count; ++i) to[i] = records.read<Record>();
  return !records.failed();
}

bool take_keys(Reader& records, const FrameSection& head) {
  auto& keys = replayed.keys;
  keys.zero = records.read<u8>();
  keys.one = records.read<u8>();
  keys.requests = records.read<u64>();
  keys.count = records.read<u8>();
  if (records.failed() || std::max(head.count, keys.count) > OpticalFrame::kSamples) return false;
  std::ranges::fill(keys.codes, kNoSampleCode);
  for (u32 i = 0; i < head.count; ++i) keys.codes[i] = records.read<u16>();
  return !records.failed();
}

bool take_section(const FrameSection& head, Reader records) {
  switch (head.kind) {
    case kSampleSection: replayed.sample_section = head; return take_records(records, head, replayed.sample);
    case kMotionSection: replayed.motion_section = head; return take_records(records, head, replayed.motion);
    case kContextSection:
      replayed.context_section = head;
      replayed.context = records.read<FrameContext>();
      return head.count == 1 && !records.failed();
    case kKeySection: replayed.key_section = head; return take_keys(records, head);
    case kTemperatureSection:
      replayed.temperature_section = head;
      replayed.temperature = records.read<s32>();
      return head.count == 1 && !records.failed();
    case kLightPowerSection:
      replayed.power_section = head;
      replayed.power = records.read<LightPower>();
      return head.count == 1 && !records.failed();
    default: return false;
  }
}
}  // namespace

IoStatus optical_replay(std::span<const u8> container) {
  constexpr u32 kAllKinds = 1 << kSampleSection | 1 << kMotionSection | 1 << kContextSection |
                            1 << kKeySection | 1 << kTemperatureSection | 1 << kLightPowerSection;
  if (!optical_override.is_active || waits) return IoStatus::error;
  replayed = {};
  Reader reader(std::as_bytes(container));
  const auto head = reader.take(kContainerHead);
  if (reader.failed()) return IoStatus::bad_argument;
  u32 kinds = 0;  // that have come, a bit each
  for (u32 sections = static_cast<u8>(head.back()); sections; --sections) {
    const auto section = reader.read<FrameSection>();
    const auto records = reader.take(section.length);
    if (reader.failed() || !take_section(section, Reader(records))) return IoStatus::bad_argument;
    kinds |= 1u << section.kind;
  }
  if (kinds != kAllKinds) return IoStatus::bad_argument;
  for (OpticalSample& sample : replayed.sample) sample.status |= kFrameIsReplayed;
  waits = true;
  ignore(KSQ_semaphore_signal(&orvane_pri_request));
  return IoStatus::ok;
}

// On the algorithms' thread.
void optical_run_replay() {
  if (!waits) return;
  hw_arbiter_run_lists(&replayed);
  waits = false;
}
