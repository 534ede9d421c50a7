// Fills the hardware's tables from a transfer curve. There is one table for each colour channel.
#pragma once
#include <span>
#include <vector>

#include "display/colour/transfer_curve.h"
#include "display/stream/register_stream.h"

// Between two knots, the entries of a table are spread evenly. So the knots determine where the table is denser.
struct LutKnot {
  u32 position;
  u32 value;  // a 12.20 number; 1.0 is 0x10'0000
};

struct LutLayout {
  u32 samples;
  bool is_packed = false;  // two samples in each word
  std::span<const LutKnot> knots;
  u32 full_scale;  // the value for 1.0
  u32 output_bits;
  u32 table_register;           // register of channel 0; those of the other channels follow
  u32 last_entry_register = 0;  // register of the last sample if it is stored separately, otherwise 0
};

using CurveLut = std::vector<u32>;
CurveLut sample_curve_to_lut(const TransferCurve& curve, const LutLayout& layout);

// Writes the same table for each channel.
void write_lut(VelkoRegisterStream& stream, std::span<const u32> words, const LutLayout& layout);

// Writes the curve to the tables of all three channels. Returns false and writes nothing if `curve` is empty.
bool program_lut(VelkoRegisterStream& stream, const TransferCurve& curve, const LutLayout& layout);
