#include "hub/motion/recording/delta_encoder.h"

#include <gtest/gtest.h>

#include <vector>

namespace {
constexpr DeltaFormat kFormat = {3, 3, 8'388'607, {5, 6, 7, 8, 9, 10, 13, 24}, 982};

struct Sample {
  u64 time;
  QVRDeltaEncoder::Values values;
  bool operator==(const Sample&) const = default;
};

// Decodes a block in the same way as the host.
class Decoder {
 public:
  explicit Decoder(std::span<const u8> block) : block_(block) {}

  std::vector<Sample> read() {
    std::vector<Sample> samples;
    Sample sample{};
    u64 interval = 0;
    while (at_ + 4 + 3 + 15 <= 8 * block_.size()) {
      const s64 change = read_bits(4);
      const u64 time = change == -8 ? static_cast<u64>(read_bits(64)) : sample.time + interval + change;
      interval = time - sample.time;
      sample.time = time;
      const u32 width = read_bits(3) & 7;
      for (u32 i = 0; i < kFormat.channels; ++i)
        sample.values[i] += static_cast<s32>(read_bits(kFormat.widths[width]));
      samples.push_back(sample);
    }
    return samples;
  }

 private:
  s64 read_bits(u32 bits) {
    u64 value = 0;
    for (u32 i = 0; i < bits; ++i, ++at_) value |= u64{block_[at_ / 8] >> (7 - at_ % 8) & 1u} << i;
    return static_cast<s64>(value << (64 - bits)) >> (64 - bits);
  }
  std::span<const u8> block_;
  u64 at_ = 0;
};

TEST(DeltaEncoder, DecodedSamplesEqualTheOriginal) {
  std::vector<Sample> samples;
  for (int i = 0; i < 60; ++i) {
    const u64 time = 5'000'000 + i * 10'000 + (i == 30 ? 500 : i % 3);
    const s32 jump = i % 10 == 9 ? 1 << (i / 3) : i * i % 37;
    samples.push_back({time, {jump, -jump, 4096 - i}});
  }
  QVRDeltaEncoder encoder(kFormat);
  for (const Sample& sample : samples) EXPECT_FALSE(encoder.add(sample.time, sample.values));
  auto read = Decoder(encoder.close()).read();
  ASSERT_GE(read.size(), samples.size());
  read.resize(samples.size());
  EXPECT_EQ(read, samples);
}

TEST(DeltaEncoder, SendsFullBlocksInPieces) {
  QVRDeltaEncoder encoder(kFormat);
  u64 time = 0;
  do time += 10'000 + time % 7'919;
  while (!encoder.add(time, {static_cast<s32>(time % 99'991) - 50'000, 8'000'000, -8'000'000}));
  std::vector<RecordingReport> pieces;
  encoder.close(time, [&](const RecordingReport& piece) { pieces.push_back(piece); });
  ASSERT_EQ(pieces.size(), 5u);
  u32 size = 0;
  for (const RecordingReport& piece : pieces) size += piece.length;
  EXPECT_GE(size, kFormat.full);
  EXPECT_EQ(pieces[4].is_last, 1);
  EXPECT_EQ(pieces[3].is_last, 0);
  EXPECT_FALSE(encoder.add(time + 1, {}));
}
}  // namespace
