// Writes a compensation map, one sample at a time.
//
//   BicMapEncoder encoder(format, width, table, data);
//   for (...) bic_map_encode_sample(encoder, value);
//   const u32 size = encoder.pad_data();
#pragma once
#include <array>
#include <span>

#include "display/burnin/processor/map_format.h"

// Writes bits, the most significant one first. Bits that don't fit in the space are dropped, and `all_data_fits` then
// returns false.
class BitWriter {
 public:
  void start(std::span<u8> space) { *this = BitWriter(space); }
  void write(u32 value, u32 bits) {  // `bits` is at most 32; `value` must not have more bits
    waiting_ = waiting_ << bits | value;
    waiting_bits_ += bits;
    if (waiting_bits_ >= 32) store_waiting_bits(32);
  }
  u32 finish();  // fills up the last byte and returns the number of bytes
  bool all_data_fits() const { return all_data_fits_; }

  BitWriter() = default;

 private:
  explicit BitWriter(std::span<u8> space) : space_(space) {}
  void store_waiting_bits(u32 bits);  // moves this number of bits from `waiting_` to `space_`, oldest first

  std::span<u8> space_;
  u32 size_ = 0;
  u64 waiting_ = 0;
  u32 waiting_bits_ = 0;
  bool all_data_fits_ = true;
};

class BicMapEncoder {
 public:
  BicMapEncoder(const BicMapFormat& format, u32 width, std::span<u32> table, std::span<u8> data)
      : format_(format), width_(width), table_(table), data_(data) {}

  void add(u32 value);
  u32 pad_data();  // called after the last row; returns the size of the data
  bool all_data_fits() const { return all_data_fits_; }

 private:
  using RunValues = std::array<u16, BicMapFormat::kRunLength>;

  void add_to_run(u32 value);
  void finish_run();
  u32 write_coded_run();
  u32 write_raw_run();
  u32 shorten_zero_runs(RunValues& codes) const;

  const BicMapFormat format_;
  const u32 width_;
  const std::span<u32> table_;
  const std::span<u8> data_;
  u32 column_ = 0;     // column in the current row
  u32 run_ = 0;        // index of the current run of samples (BicMapFormat::kRunLength) in the map
  u32 data_size_ = 0;  // size of the data written so far
  bool all_data_fits_ = true;
  BitWriter writer_;
  RunValues values_;
};

inline void bic_map_encode_sample(BicMapEncoder& encoder, u32 value) { encoder.add(value); }

// Encodes a map. `sample` returns the value for a column and row. Returns false if the table or the data don't have
// enough room.
template <typename Sample>
bool bic_map_encode_channel(const BicMapFormat& format, u32 columns, u32 rows, std::span<u32> table,
                            std::span<u8> data, Sample&& sample, u32& data_size) {
  BicMapEncoder encoder(format, columns, table, data);
  for (u32 row = 0; row < rows; ++row)
    for (u32 column = 0; column < columns; ++column) encoder.add(sample(column, row));
  data_size = encoder.pad_data();
  return encoder.all_data_fits();
}
