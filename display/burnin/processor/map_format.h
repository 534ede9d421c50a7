// The format of compensation maps. There is a map for each colour, with a value for each subpixel. The hardware decodes
// the maps while it reads a row. Each row is divided into runs of 128 samples, and a table contains the position of
// each run.
//
// The differences between neighbours are stored in groups of four with a common width, and long sequences of zeros are
// omitted. If this does not make a run of samples shorter, the run is stored uncompressed. At regular intervals, a run
// must be stored uncompressed, so that decoding can start there.
#pragma once
#include "common/fields.h"

struct BicMapFormat {
  static constexpr u32 kRunLength = 128;  // number of samples in a run

  u32 sample_bits = 10;
  u32 raw_interval = 0;  // every n-th run must be stored uncompressed; 0: none must
  u32 alignment = 128;   // the sizes of table and data are multiples of this, in bytes

  constexpr u32 first_predictor() const { return 1u << (sample_bits - 1); }
  // Returns the size of the header before each group of four differences, in bits.
  constexpr u32 group_header_bits() const { return sample_bits <= 8 ? 3 : 4; }
  // Returns the size of a run that is stored uncompressed, in bytes.
  constexpr u32 raw_size() const { return kRunLength * sample_bits / 8; }
  static constexpr u32 runs_per_row(u32 width) { return (width + kRunLength - 1) / kRunLength; }

  static constexpr u32 kMinTokenBits = 2;  // the smallest width of a group's tokens, in bits
  // Token that announces a run of zeros, whose length the next token contains. No difference has this code, because it
  // would mean -0.
  static constexpr u32 kZeroRun = 1;
  static constexpr u32 kMinZeroRun = 6;
};

// The table has an entry for each run.
union BicMapEntry {
  static constexpr u32 kLineSize = 32;

  u32 word = 0;
  Field32<0, 27> offset;  // position of the run's data in bytes
  Field32<28, 31> lines;  // number of 32-byte lines that the run touches; 0: the samples are uncompressed
};
