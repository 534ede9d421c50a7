// Registers of the burn-in unit in the display pipe. If there are several registers of a kind, only the first one is
// defined; those for the next colours follow it.
#pragma once
#include <cmath>

#include "display/stream/register_stream.h"

namespace bic_registers {

union Control {
  static constexpr u32 offset = 0x90004;
  u32 word = 0;
  Bit32<0> compensates;
  Bit32<1> counts;  // writes the statistics of each frame
};

// Compensation
union ChannelFormat {
  static constexpr u32 offset = 0x9011C;
  u32 word = 0;
  Field32<0, 1> x_exponent;  // 0, 1, 2: one, two or four columns share a sample; `y_exponent`: rows
  Field32<2, 3> y_exponent;
  Field32<6, 7> row_phase;
  Bit32<8> has_no_half_row;
  Field32<9, 12> sample_bits;
  Field32<13, 15> fraction_bits;
};
using Format = WordRegister<0x90100>;
using PanelDimensions = HalfwordPairRegister<0x90104>;  // height and width
using BrightnessRelativeToMaximum = WordRegister<0x90108>;
using Headroom = WordRegister<0x9010C>;  // the part of each colour that remains after dimming (8.24)
using ExposureTableShift = WordRegister<0x90118>;
using TableGeometry = HalfwordPairRegister<0x90128>;  // number of rows of samples, and samples in each row
using ChannelScale = WordRegister<0x90134>;
using MapTableAddress = WordRegister<0x90140>;
using MapTableSize = WordRegister<0x9014C>;
using TunablesA = WordRegister<0x90158>;
using DataAddress = WordRegister<0x90170>;
using DataSize = WordRegister<0x9017C>;
using TunablesB = WordRegister<0x90188>;
using TunablesC = WordRegister<0x90F18>;
using Dimming = WordRegister<0x90828>;
constexpr u32 kExposureTablesOffset = 0x91000, kExposureTableSize = 129;

// The part of the compensation map that the hardware reads when a frame updates only some rows of the panel. The first
// two registers select the entries of these rows in the map's table: their position and size, both in bytes.
using UpdatedEntriesOffset = WordRegister<0x90ED0>;
using UpdatedEntriesSize = WordRegister<0x90EDC>;
using RowDimensions = HalfwordPairRegister<0x90EE8>;  // number of rows of samples, and samples in each row

// Statistics
using Statistics = WordRegister<0x90700>;
using StatisticsDimensions = HalfwordPairRegister<0x90704>;
constexpr u32 kColumnBoundsOffset = 0x90708, kRowBoundsOffset = 0x9074C, kColumnSlopesOffset = 0x90790,
              kRowSlopesOffset = 0x907D4;
using BandLevel = WordRegister<0x90818>;
using ReferenceLevel = WordRegister<0x9081C>;
using Slope = WordRegister<0x90820>;
using SlopeOffset = WordRegister<0x90824>;
using StatisticsShift = WordRegister<0x9082C>;
using CaptureAddress = WordRegister<0x90830>;
using CaptureSize = WordRegister<0x9083C>;
using StatisticsMode = WordRegister<0x90848>;
constexpr u32 kTemperatureGridOffset = 0x92000, kGridRowStride = 0x48;
constexpr u32 kTemperatureTablesOffset = 0x92510, kTemperatureTableStride = 0x84;
constexpr u32 kLightTablesOffset = 0x9269C;

// Converts a value to a fixed-point number for a register with `bits` bits.
inline u32 to_fixed_point(double value, int fraction_bits, u32 bits) {
  return static_cast<u32>(std::ldexp(value, fraction_bits)) & ((1u << bits) - 1);
}

}  // namespace bic_registers
