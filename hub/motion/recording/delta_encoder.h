// Compresses samples by encoding the changes between them: small changes take few bits. Blocks of up to a thousand
// bytes are sent to the host in pieces.
#pragma once
#include <array>
#include <span>

#include "common/types.h"

struct [[gnu::packed]] RecordingReport {
  static constexpr u32 kMaxChunkSize = 200;
  u8 code = 25;
  u8 piece;
  u32 block;
  u16 length;
  u64 time;  // time of the sample that completed the block, in microseconds
  u8 stream;
  u8 is_last;
  u8 data[kMaxChunkSize]{};
};
static_assert(sizeof(RecordingReport) == 218);

struct DeltaFormat {
  u8 stream;
  u8 channels;
  s32 limit;  // the largest change that can be encoded; larger ones are cut off
  // Possible sizes of a change in bits; each sample uses the smallest sufficient one.
  std::array<u8, 8> widths;
  // Size in bytes at which a block is closed; the remaining space is sufficient for the largest sample.
  u16 full;
};

class QVRDeltaEncoder {
 public:
  static constexpr u32 kChannelCount = 4;
  using Values = std::array<s32, kChannelCount>;

  constexpr explicit QVRDeltaEncoder(const DeltaFormat& format) : format_(format) {}

  bool add(u64 time, const Values& values);  // returns whether the block is full
  std::span<const u8> close();  // returns the block's contents, which are valid until the next sample
  void reset();

  // Closes the block and passes its pieces to `send`.
  template <typename Send>
  void close(u64 time, Send send) {
    const auto block = close();
    const u32 number = blocks_++;
    for (u32 at = 0, piece = 0; at < block.size(); at += RecordingReport::kMaxChunkSize, ++piece) {
      const u32 left = static_cast<u32>(block.size()) - at,
                length = left < RecordingReport::kMaxChunkSize ? left : RecordingReport::kMaxChunkSize;
      RecordingReport report{.piece = static_cast<u8>(piece),
                             .block = number,
                             .length = static_cast<u16>(length),
                             .time = time,
                             .stream = format_.stream,
                             .is_last = at + length == block.size()};
      for (u32 i = 0; i < length; ++i) report.data[i] = block[at + i];
      send(report);
    }
  }

 private:
  void write(u64 value, u32 bits);
  void write_time(u64 time);

  static u32 blocks_;  // number of blocks from all encoders

  const DeltaFormat& format_;
  std::array<u8, 1004> block_{};
  u32 size_ = 0;
  u32 bits_ = 1;  // bits of the unfinished byte; an additional 1 above them marks how many there are
  u64 last_time_ = 0, last_interval_ = 0;
  Values last_{};
};
