// Writes a compensation map, sample by sample.
//
//   BicMapEncoder encoder(format, width, table, data);
//   for (...) bic_map_encode_sample(encoder, value);
//   const u32 size = encoder.align();
#pragma once
#include <array>
#include <span>

#include "display/burnin/processor/map_format.h"

// Bits one after the other, the most significant one first. What does not fit is left out, and the writer remembers it.
class BitWriter {
 public:
  void start(std::span<u8> space) { *this = BitWriter(space); }
  void write(u32 value, u32 bits) {  // at most 32, and the value has no others
    waiting_ = waiting_ << bits | value;
    waiting_bits_ += bits;
    if (waiting_bits_ >= 32) put(32);
  }
  u32 finish();  // up to a whole byte; gives how many bytes there are
  bool fits() const { return fits_; }

  BitWriter() = default;

 private:
  explicit BitWriter(std::span<u8> space) : space_(space) {}
  void put(u32 bits);  // of those that wait, the first ones

  std::span<u8> space_;
  u32 size_ = 0;
  u64 waiting_ = 0;
  u32 waiting_bits_ = 0;
  bool fits_ = true;
};

class BicMapEncoder {
 public:
  BicMapEncoder(const BicMapFormat& format, u32 width, std::span<u32> table, std::span<u8> data)
      : format_(format), width_(width), table_(table), data_(data) {}

  void add(u32 value);
  u32 align();  // after the last row; gives the size of the data
  bool fits() const { return fits_; }

 private:
  using Codes = std::array<u16, BicMapFormat::kRun>;

  void add_to_run(u32 value);
  void finish_run();
  u32 write_coded();
  u32 write_raw();
  u32 compact(Codes& codes) const;

  const BicMapFormat format_;
  const u32 width_;
  const std::span<u32> table_;
  const std::span<u8> data_;
  u32 column_ = 0;     // in the row
  u32 run_ = 0;        // of the map
  u32 data_size_ = 0;  // so far
  bool fits_ = true;
  BitWriter writer_;
  Codes values_;
};

inline void bic_map_encode_sample(BicMapEncoder& encoder, u32 value) { encoder.add(value); }

// A map whose samples a function gives, column by column and row by row. False: table or data have no room for it.
template <typename Sample>
bool bic_map_encode_channel(const BicMapFormat& format, u32 columns, u32 rows, std::span<u32> table,
                            std::span<u8> data, Sample&& sample, u32& data_size) {
  BicMapEncoder encoder(format, columns, table, data);
  for (u32 row = 0; row < rows; ++row)
    for (u32 column = 0; column < columns; ++column) encoder.add(sample(column, row));
  data_size = encoder.align();
  return encoder.fits();
}
