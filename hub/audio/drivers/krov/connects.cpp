#include "hub/audio/drivers/krov/connects.h"

#include <array>
#include <utility>

#include "hub/audio/drivers/in_order.h"
#include "hub/audio/drivers/krov/fifo_events.h"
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
  u32 enables, events, interrupts;  // registers
};
constexpr Group kGroups[2][2] = {{{12, 1, 0, 2, 0x37C, 0x2A4, 0x2D4}, {12, 1, 16, 0, 0x37C, 0x2A4, 0x2D4}},
                                 {{6, 2, 0, 0, 0x380, 0x308, 0x328}, {2, 2, 16, 0, 0x380, 0x320, 0x340}}};

// The first frame source of each mode. A fourth one of PDM needs a pulse generator, which this chip does not have.
constexpr u8 kSerialSources[] = {18, 0}, kPdmSources[] = {30, 12, 32};
constexpr std::span<const u8> kSources[] = {kSerialSources, kPdmSources};

constexpr u32 kFrameGenerators = 20;

struct State final : FifoEvents {
  constexpr State(const Group& group, u32 index)
      : FifoEvents({.status = group.events + 4 * index,
                    .interrupts = group.interrupts + 4 * index,
                    .underflow_bit = static_cast<u8>(group.first_event + 1),
                    .overflow_bit = group.first_event}) {}
  UseCount users;
};
template <u32... index>
constexpr std::array<State, sizeof...(index)> make_states(const Group& group,
                                                          std::integer_sequence<u32, index...>) {
  return {State(group, index)...};
}
template <Connect::Kind kind, bool transmits>
constinit std::array states = make_states(kGroups[kind][transmits],
                                          std::make_integer_sequence<u32, kGroups[kind][transmits].count>());
constexpr std::span<State> kStates[2][2] = {{states<Connect::serial, false>, states<Connect::serial, true>},
                                            {states<Connect::pdm, false>, states<Connect::pdm, true>}};

constinit UseCount users_of_bits[2][2][12];

State& state_of(const Connect& it) { return kStates[it.kind][it.transmits][it.index]; }

IoStatus enable_bit(const Connect& it, bool on) {
  const Group& group = kGroups[it.kind][it.transmits];
  const u32 number = it.index / group.per_enable, bit = 1u << (group.first_enable + number);
  return users_of_bits[it.kind][it.transmits][number].modifyRefCount(on, [&](bool on) {
    change_bits(krov_wrapper, group.enables, bit, on ? bit : 0);
    return IoStatus::ok;
  });
}

// So that its first frames find something.
void prime(const Connect& it) {
  constexpr u32 kMailboxes = 0xF0'1000 + 8 * 12;
  if (it.kind == Connect::serial && it.transmits)
    for (int times = 0; times < 2; ++times) change_bits(krov_memory, kMailboxes + 8 * it.index, ~0u, 0);
}

IoStatus enable_one(const Connect& it, bool on) {
  if (!isValidConfig(it)) {
    HMX_log(kLogError, "Invalid Argument");
    return IoStatus::bad_argument;
  }
  if (on) {
    constexpr u32 kFrameSources = 0x120;
    const u32 source = it.frame_source == Connect::kOwn ? it.index : it.frame_source;
    change_bits(krov_wrapper, kFrameSources + 4 * it.frame_generator, ~0u,
                kSources[it.kind][it.mode] + source);
  }
  State& state = state_of(it);
  return state.users.modifyRefCount(on, [&](bool on) {
    const IoStatus status = enable_in_order(
        2, on, [&](u64 step, bool on) { return step ? state.listen(on) : enable_bit(it, on); });
    if (on && status == IoStatus::ok) prime(it);
    return status;
  });
}
}  // namespace

bool isValidConfig(const Connect& it) {
  return it.index < kGroups[it.kind][it.transmits].count && it.frame_generator < kFrameGenerators &&
         it.mode < kSources[it.kind].size();
}

IoStatus enable(std::span<const Connect> connects, bool on) {
  return enable_in_order(1 + connects.size(), on, [&](u64 i, bool on) {
    return i ? enable_one(connects[i - 1], on) : enable_power(on);
  });
}

ConnectEvents take_events(const Connect& it) {
  const u32 events = state_of(it).take(FifoEvents::all_events);
  return {.underflow = (events & FifoEvents::underflow) != 0,
          .overflow = (events & FifoEvents::overflow) != 0};
}
}  // namespace krov
