// Tables of the hardware's, one for each colour channel, that are filled from a transfer curve.
#pragma once
#include <span>
#include <vector>

#include "display/colour/transfer_curve.h"
#include "display/stream/register_stream.h"

// A table may have more entries for some figures than for others: between two knots they are spread evenly.
struct LutKnot {
  u32 position;
  u32 value;  // 12.20: 1.0 is 0x10'0000
};

struct LutLayout {
  u32 samples;
  bool is_packed = false;  // two to a word
  std::span<const LutKnot> knots;
  u32 full_scale;  // the word for 1.0
  u32 output_bits;
  u32 table_register;           // of channel 0; the others follow
  u32 last_entry_register = 0;  // if the last sample has a place of its own
};

using CurveLut = std::vector<u32>;
CurveLut sample_curve_to_lut(const TransferCurve& curve, const LutLayout& layout);

// The same table for each channel.
void write_lut(VelkoRegisterStream& stream, std::span<const u32> words, const LutLayout& layout);

// The three tables of a stage. False, and nothing is written, if there is no curve.
bool program_lut(VelkoRegisterStream& stream, const TransferCurve& curve, const LutLayout& layout);
