// Compensation maps, one for each colour: a value for every subpixel, in a form that the hardware reads as it goes along a
// row. A row is cut into runs of 128 samples, and a table tells where the data of each run begin. Differences between
// neighbours are written in groups of four with common width, and most zeros not at all; a run that this would make
// longer stays as it is. So does one of so many, to start at without what stands before.
#pragma once
#include "common/fields.h"

struct BicMapFormat {
  static constexpr u32 kRun = 128;  // samples

  u32 sample_bits = 10;
  u32 raw_interval = 0;  // every so many runs one stays as it is; 0: none has to
  u32 alignment = 128;   // of the ends of table and data, in bytes

  constexpr u32 first_predictor() const { return 1u << (sample_bits - 1); }
  constexpr u32 header_bits() const { return sample_bits <= 8 ? 3 : 4; }  // of a group
  constexpr u32 raw_size() const { return kRun * sample_bits / 8; }       // bytes of a run
  static constexpr u32 runs(u32 width) { return (width + kRun - 1) / kRun; }

  static constexpr u32 kNarrowest = 2;  // bits of a group's tokens
  static constexpr u32 kZeroRun =
      1;  // a token, which no difference gives; the next one tells how many there are
  static constexpr u32 kFewestZeros = 6;
};

// The table has one for each run.
union BicMapEntry {
  static constexpr u32 kLine = 32;

  u32 word = 0;
  Field32<0, 27> offset;  // of the run's data, in bytes
  Field32<28, 31> lines;  // of 32 bytes that they touch; 0: the run is as it is
};
