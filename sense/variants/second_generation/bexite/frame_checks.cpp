#include "sense/variants/second_generation/bexite/frame_checks.h"

#include <iterator>

#include "sense/variants/second_generation/bexite/error_log.h"
#include "sense/variants/second_generation/bexite/registers.h"

namespace {
bool count_error_if(bool is_bad, BexiteErrorCounter error) {
  if (is_bad) bexite_count_error(error);
  return is_bad;
}
}  // namespace

// Returns whether the frame's status shows no error. LEDs with the external supply can cause harmless errors: if such
// an LED is in use and status bit 8 is set, only the status bits 10 and 1 count as errors.
bool bexite_check_status(const BexiteFrame& frame) {
  const u32 status = frame.words[kBexiteStatusWordIndex], error = frame.words[kBexiteErrorWordIndex];
  const auto has = [=](u32 bit, BexiteErrorCounter counted) {
    return count_error_if(status >> bit & 1, counted);
  };
  bool is_bad = has(15, kUnknownStatusBit15) | has(2, kUnknownStatusBit2) | has(14, kUnknownStatusBit14) |
                has(9, kUnknownStatusBit9) | count_error_if(error >= 0x4000, kErrorWordsWithHighBits) |
                count_error_if(error & 0xFC, kErrorWordsWithLowBits) | has(7, kUnknownStatusBit7);
  if (status >> 8 & 1 && bexite_pri_ext_needed()) {
    bexite_count_error(kIgnoredStatusErrors);
    is_bad = false;
  }
  return !(is_bad | has(10, kUnknownStatusBit10) | has(1, kUnknownStatusBit1));
}

bool bexite_check_samples(const BexiteFrame& frame) {
  constexpr u64 kSuspicious = u64{0b11'1101} << 50;  // any of the flags checked below
  u64 all = 0;
  for (u32 number = 0; number < kBexiteSampleCount; ++number) all |= bexite_sample(frame, number).word;
  if (!(all & kSuspicious)) return true;
  // For the bits 0, 1 and 2 of `errors`: the offset of each bit's counter from kSampleErrors.
  constexpr u8 kPlaces[] = {2, 1, 0};
  bool is_bad = false;
  for (u32 number = 0; number < kBexiteSampleCount; ++number) {
    const BexiteSampleWord sample = bexite_sample(frame, number);
    if (!(sample.word & kSuspicious)) continue;
    for (u32 kind = 0; kind < std::size(kPlaces); ++kind)
      if (sample.errors >> kind & 1) bexite_count_error(kSampleErrors + kPlaces[kind]);
    is_bad |= sample.errors != 0;
    if (sample.has_selector_error && bexite_pri_ext_needed()) bexite_count_error(kExternalSupplySaturations);
    if (sample.is_clipped) bexite_count_error(kClippedSamples);
  }
  return !is_bad;
}
