#include "sense/variants/second_generation/optical/request_keys.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "kernel/crash.h"

namespace {
struct KeyBitMapping {
  u8 bit;
  u16 value;
};
constexpr KeyBitMapping kRateBits[] = {{0, 8}, {1, 32}, {2, 64}, {3, 256},
                                       {4, 8}, {6, 32}, {7, 64}, {8, 256}};
constexpr KeyBitMapping kSlotBits[] = {{32, 0}, {33, 1}, {35, 3}, {36, 3}, {37, 5}, {44, 3}, {45, 3},
                                       {41, 5}, {42, 7}, {38, 0}, {39, 2}, {40, 2}, {46, 2}};
constexpr KeyBitMapping kHeartRatePatternBits[] = {{32, 0}, {33, 5}, {35, 1}, {44, 2},
                                                   {45, 3}, {36, 6}, {37, 4}},
                        kPatternBitsWithFewExtraSlots[] = {{33, 11}},
                        kPatternBitsWithExtraSlots[] = {{33, 10}, {36, 7}, {44, 8}, {45, 9}},
                        kSkinPatternBits[] = {{38, 0}, {39, 1}, {40, 2}, {46, 3}};

// Returns the value of the first row whose bit is set.
u32 find(std::span<const KeyBitMapping> rows, u64 key, u32 otherwise) {
  const auto found =
      std::ranges::find_if(rows, [key](const KeyBitMapping& row) { return key >> row.bit & 1; });
  return found == rows.end() ? otherwise : found->value;
}
}  // namespace

u32 max_requested_frame_rate(u64 key, u32 owners) {
  u32 highest = 0;
  for (const auto [bit, frequency] : kRateBits)
    if (key & owners & 1 << bit) highest = std::max<u32>(highest, frequency);
  return highest;
}

void hw_arbiter_key_decode(FrontEndResourceRequest* request, u64 key) {
  request->key = key;
  const u32 frequency = find(kRateBits, key, 0);
  if (!frequency && static_cast<u32>(key))
    KSQ_abort("[Hw Arbiter] Unknown frequency request key: %llu", static_cast<unsigned long long>(key));
  request->frequency = static_cast<u16>(frequency);
  request->slots = static_cast<u8>(find(kSlotBits, key, request->slots));
}

u32 hw_arbiter_pattern_of(u64 key) {
  constexpr u64 kFewExtraSlots = u64{1} << 41, kExtraSlots = u64{1} << 42;
  if (key & kFewExtraSlots) return find(kPatternBitsWithFewExtraSlots, key, 1);
  if (key & kExtraSlots) return find(kPatternBitsWithExtraSlots, key, 4);
  return find(kHeartRatePatternBits, key, 0);
}

u32 skin_measurement_pattern_of(u64 key) { return find(kSkinPatternBits, key, 0); }
