#include "display/burnin/processor/map_encoder.h"

#include <algorithm>
#include <bit>
#include <cstring>

void BitWriter::store_waiting_bits(u32 bits) {
  const u32 bytes = (bits + 7) / 8;
  waiting_bits_ -= bits;
  const u32 word = __builtin_bswap32(static_cast<u32>(waiting_ >> waiting_bits_) << (32 - bits));
  all_data_fits_ &= size_ + bytes <= space_.size();
  if (all_data_fits_) std::memcpy(&space_[size_], &word, bytes);
  size_ += bytes;
}

u32 BitWriter::finish() {
  if (waiting_bits_) store_waiting_bits(waiting_bits_);
  return size_;
}

// Adds a sample. The last sample of a row is repeated until the end of its run.
void BicMapEncoder::add(u32 value) {
  add_to_run(value);
  if (column_ < width_) return;
  while (column_ % BicMapFormat::kRunLength) add_to_run(value);
  column_ = 0;
}

void BicMapEncoder::add_to_run(u32 value) {
  const u32 place = column_++ % BicMapFormat::kRunLength;
  values_[place] = static_cast<u16>(value);
  if (place == BicMapFormat::kRunLength - 1) finish_run();
}

void BicMapEncoder::finish_run() {
  const bool must_be_raw = format_.raw_interval && run_ % format_.raw_interval == 0;
  u32 size = must_be_raw ? 0 : write_coded_run();
  const bool is_raw = must_be_raw || !writer_.all_data_fits() || size > format_.raw_size();
  if (is_raw) size = write_raw_run();
  all_data_fits_ &= writer_.all_data_fits() && run_ < table_.size();
  if (!all_data_fits_) return;
  BicMapEntry entry;
  entry.offset = data_size_;
  if (!is_raw)
    entry.lines =
        (size + data_size_ % BicMapEntry::kLineSize + BicMapEntry::kLineSize - 1) / BicMapEntry::kLineSize;
  table_[run_++] = entry.word;
  data_size_ += size;
}

u32 BicMapEncoder::write_raw_run() {
  writer_.start(data_.subspan(data_size_));
  for (const u32 value : values_) writer_.write(value, format_.sample_bits);
  return writer_.finish();
}

u32 BicMapEncoder::write_coded_run() {
  constexpr u32 kGroup = 4;
  RunValues codes;
  u32 before = format_.first_predictor();
  for (u32 i = 0; i < codes.size(); ++i) {
    const u32 value = values_[i];
    codes[i] = static_cast<u16>(value >= before ? 2 * (value - before) : 2 * (before - value) + 1);
    before = value;
  }
  const u32 count = shorten_zero_runs(codes);
  writer_.start(data_.subspan(data_size_));
  for (u32 first = 0; first < count; first += kGroup) {
    const std::span group = std::span(codes).subspan(first, std::min(kGroup, count - first));
    u32 all = 0;
    for (const u32 token : group) all |= token;
    const u32 width = std::max<u32>(std::bit_width(all), BicMapFormat::kMinTokenBits);
    writer_.write(width - BicMapFormat::kMinTokenBits, format_.group_header_bits());
    for (const u32 token : group) writer_.write(token, width);
  }
  return writer_.finish();
}

// Shortens long sequences of zeros. The result consists of groups of four tokens: two codes, and then either two more
// codes, or kZeroRun and a number that stands for the omitted zeros.
u32 BicMapEncoder::shorten_zero_runs(RunValues& codes) const {
  u32 written = 0;
  for (u32 read = 0; read < codes.size();) {
    const u32 first = codes[read], second = codes[read + 1];
    read += 2;
    const auto end = std::find_if(codes.begin() + read, codes.end(), [](u32 code) { return code; });
    const u32 zeros = static_cast<u32>(end - codes.begin()) - read;
    u32 third = codes[read], fourth = codes[read + 1];
    if (zeros >= BicMapFormat::kMinZeroRun) {
      const u32 units = (zeros - 2) / 4;
      third = BicMapFormat::kZeroRun;
      fourth = units - 1;
      read += 4 * units;
    }
    read += 2;
    for (const u32 token : {first, second, third, fourth}) codes[written++] = static_cast<u16>(token);
  }
  return written;
}

u32 BicMapEncoder::pad_data() {
  const u32 end = (data_size_ + format_.alignment - 1) / format_.alignment * format_.alignment;
  const u32 entries = format_.alignment / sizeof(u32);
  const u32 table_end = (run_ + entries - 1) / entries * entries;
  all_data_fits_ &= end <= data_.size() && table_end <= table_.size();
  if (!all_data_fits_) return data_size_;
  std::ranges::fill(data_.subspan(data_size_, end - data_size_), 0);
  std::ranges::fill(table_.subspan(run_, table_end - run_), 0);
  run_ = table_end;
  data_size_ = end;
  return end;
}
