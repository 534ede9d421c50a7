#include "hub/audio/drivers/krov/connects.h"

#include "hub/audio/drivers/in_order.h"
#include "hub/audio/drivers/krov/processor.h"
#include "hub/audio/drivers/use_count.h"
#include "hub/audio/drivers/windows.h"
#include "hub/framework/log.h"

namespace krov {
namespace {
using enum AudioWindow;

struct Group {
  u8 count;
  u8 per_enable;  // connects that have a bit in common
  u8 first_enable, first_event;
  u32 enables, events;  // registers
};
constexpr Group kGroups[2][2] = {{{12, 1, 0, 2, 0x37C, 0x2A4}, {12, 1, 16, 0, 0x37C, 0x2A4}},
                                 {{6, 2, 0, 0, 0x380, 0x308}, {2, 2, 16, 0, 0x380, 0x320}}};
constexpr u32 kOverflow = 1, kUnderflow = 2;

// The first frame source of each mode. A fourth one of PDM needs a pulse generator, which this chip does not have.
constexpr u8 kSerialSources[] = {18, 0}, kPdmSources[] = {30, 12, 32};
constexpr std::span<const u8> kSources[] = {kSerialSources, kPdmSources};

constexpr u32 kFrameGenerators = 20;

constinit UseCount users[2][2][12];

const Group& group_of(const Connect& it) { return kGroups[it.kind][it.transmits]; }

void clear_events(const Connect& it) {
  const Group& group = group_of(it);
  change_bits(krov_wrapper, group.events + 4 * it.index, ~0u, (kOverflow | kUnderflow) << group.first_event);
}

// So that its first frames find something.
void prime(const Connect& it) {
  constexpr u32 kMailboxes = 0xF0'1000 + 8 * 12;
  if (it.kind == Connect::serial && it.transmits)
    for (int times = 0; times < 2; ++times) change_bits(krov_memory, kMailboxes + 8 * it.index, ~0u, 0);
}

IoStatus enable_one(const Connect& it, bool on) {
  const Group& group = group_of(it);
  if (it.index >= group.count || it.frame_generator >= kFrameGenerators ||
      it.mode >= kSources[it.kind].size()) {
    HMX_log(kLogError, "Invalid Argument");
    return IoStatus::bad_argument;
  }
  if (on) {
    constexpr u32 kFrameSources = 0x120;
    const u32 source = it.frame_source == Connect::kOwn ? it.index : it.frame_source;
    change_bits(krov_wrapper, kFrameSources + 4 * it.frame_generator, ~0u,
                kSources[it.kind][it.mode] + source);
  }
  const u32 number = it.index / group.per_enable, bit = 1u << (group.first_enable + number);
  const IoStatus status = users[it.kind][it.transmits][number].modifyRefCount(on, [&](bool on) {
    change_bits(krov_wrapper, group.enables, bit, on ? bit : 0);
    return IoStatus::ok;
  });
  if (status != IoStatus::ok) return status;
  clear_events(it);
  if (on) prime(it);
  return IoStatus::ok;
}
}  // namespace

IoStatus enable(std::span<const Connect> connects, bool on) {
  return enable_in_order(1 + connects.size(), on, [&](u64 i, bool on) {
    return i ? enable_one(connects[i - 1], on) : enable_power(on);
  });
}

ConnectEvents take_events(const Connect& it) {
  const Group& group = group_of(it);
  const u32 events = read_word(krov_wrapper, group.events + 4 * it.index) >> group.first_event;
  if (events & (kOverflow | kUnderflow)) clear_events(it);
  return {.underflow = (events & kUnderflow) != 0, .overflow = (events & kOverflow) != 0};
}
}  // namespace krov
