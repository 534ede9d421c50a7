#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "display/burnin/processor/map_decoder.h"
#include "display/burnin/processor/map_encoder.h"
#include "display/burnin/processor/resampler.h"

namespace {
struct Map {
  std::vector<u32> table = std::vector<u32>(4096);
  std::vector<u8> data = std::vector<u8>(1 << 20);
  u32 size = 0;
  bool fits = false;
};

template <typename Sample>
Map encode(const BicMapFormat& format, u32 width, u32 height, Sample sample, Map map = {}) {
  map.fits = bic_map_encode_channel(format, width, height, map.table, map.data, sample, map.size);
  return map;
}

TEST(CompensationMap, Encodes128EqualValuesInThreeBytes) {
  const Map map = encode({}, 128, 1, [](u32, u32) { return 512; });
  // All 128 differences between neighbours are 0. The header, 3, means that each token has five bits. The first two
  // tokens are differences. Then 1 announces a run of zeros, and 30 stands for 4 * 30 + 6 = 126 of them.
  u32 word = 3;
  for (const u32 token : {0, 0, 1, 30}) word = word << 5 | token;
  EXPECT_EQ(map.data[0] << 16 | map.data[1] << 8 | map.data[2], word);
  EXPECT_EQ(map.table[0], 1u << 28);
  EXPECT_EQ(map.size, 128u);
}

// Encodes a run of 128 samples independently of the encoder. Returns the bits as a text of zeros and ones.
std::string coded_by_hand(const std::vector<u32>& values, u32 bits) {
  std::vector<u32> codes, tokens;
  s32 before = 1 << (bits - 1);
  for (const u32 value : values) {
    const s32 difference = static_cast<s32>(value) - before;
    codes.push_back(difference < 0 ? -2 * difference + 1 : 2 * difference);
    before = static_cast<s32>(value);
  }
  for (std::size_t r = 0; r < 128;) {
    std::size_t zeros = 0;
    while (r + 2 + zeros < 128 && codes[r + 2 + zeros] == 0) ++zeros;
    tokens.insert(tokens.end(), {codes[r], codes[r + 1]});
    if (zeros >= 6) {
      tokens.insert(tokens.end(), {1, static_cast<u32>((zeros - 2) / 4 - 1)});
      r += 2 + 4 * ((zeros - 2) / 4) + 2;
    } else {
      tokens.insert(tokens.end(), {codes[r + 2], codes[r + 3]});
      r += 4;
    }
  }
  std::string text;
  const auto add = [&](u32 value, u32 width) {
    for (u32 i = width; i-- > 0;) text += value >> i & 1 ? '1' : '0';
  };
  for (std::size_t i = 0; i < tokens.size(); i += 4) {
    u32 width = 2;
    for (std::size_t k = i; k < std::min(i + 4, tokens.size()); ++k)
      while (tokens[k] >> width) ++width;
    add(width - 2, bits <= 8 ? 3 : 4);
    for (std::size_t k = i; k < std::min(i + 4, tokens.size()); ++k) add(tokens[k], width);
  }
  while (text.size() % 8) text += '0';
  return text;
}

TEST(CompensationMap, DecodingReturnsTheEncodedValues) {
  std::mt19937 random{7};
  for (const u32 bits : {8u, 10u}) {
    for (const u32 noise : {1u, 3u, 40u, 1u << bits}) {
      std::vector<u32> values(128);
      u32 value = 1u << (bits - 1);
      for (u32& each : values) {
        if (random() % 8 == 0) value = (value + random() % noise) % (1u << bits);
        each = value;
      }
      const BicMapFormat format{.sample_bits = bits};
      const Map map = encode(format, 128, 1, [&](u32 x, u32) { return values[x]; });
      const std::string expected = coded_by_hand(values, bits);
      if (const BicMapEntry entry{map.table[0]}; entry.lines) {
        std::string written;
        for (std::size_t i = 0; i < expected.size(); ++i)
          written += map.data[i / 8] >> (7 - i % 8) & 1 ? '1' : '0';
        EXPECT_EQ(written, expected);
      } else {
        EXPECT_GT(expected.size() / 8, format.raw_size());
      }
      BicSampleRun run;
      ASSERT_TRUE(decode_bic_map_run(format, map.table[0], map.data, run));
      EXPECT_EQ(std::vector<u32>(run.begin(), run.end()), values);
    }
  }
}

// Noise can't be compressed. With a `raw_interval` of 4, every fourth run must be uncompressed, so that decoding can
// start there.
TEST(CompensationMap, StoresEveryFourthRunUncompressedForRandomAccess) {
  std::mt19937 random{1};
  const Map map =
      encode({.raw_interval = 4}, 130, 8, [&](u32, u32 y) { return y < 6 ? 512 : random() % 1024; });
  for (u32 run = 0; run < 16; ++run) {
    const BicMapEntry entry{map.table[run]};
    const bool is_noise = run >= 12 && run % 2 == 0;
    EXPECT_EQ(entry.lines == 0, run % 4 == 0 || is_noise) << run;
  }
  // The second run of a row contains the last 2 of 130 samples. The rest of this run repeats the last sample.
  BicSampleRun first, second;
  ASSERT_TRUE(decode_bic_map_run({}, map.table[13], map.data, second));
  EXPECT_EQ(std::vector<u16>(second.begin() + 2, second.end()), std::vector<u16>(126, second[1]));
  ASSERT_TRUE(decode_bic_map_run({}, map.table[12], map.data, first));
  EXPECT_EQ(map.size % 128, 0u);
}

TEST(CompensationMap, LowerResolutionsContainMeanValues) {
  constexpr u32 kWidth = 502;
  Map fine = encode({}, kWidth, 4, [](u32 x, u32) { return x; }), coarse;
  ASSERT_TRUE(bic_map_decode(
      {}, {}, {{fine.table, fine.data}, kWidth, 4, {4, 4}, {coarse.table, coarse.data}, 126, 1},
      coarse.size));
  BicSampleRun run;
  ASSERT_TRUE(decode_bic_map_run({}, coarse.table[0], coarse.data, run));
  for (const auto& [x, mean] : {std::pair{0, 1}, {124, 497}, {125, 500}}) EXPECT_EQ(run[x], mean) << x;
}

TEST(CompensationMap, NeverWritesBeyondItsSpace) {
  std::mt19937 random{1};
  const auto noise = [&](u32, u32) { return random() % 1024; };
  EXPECT_FALSE(encode({}, 128, 4, noise, {std::vector<u32>(32), std::vector<u8>(500)}).fits);
  EXPECT_FALSE(encode({}, 128, 4, noise, {std::vector<u32>(3), std::vector<u8>(5000)}).fits);
  EXPECT_TRUE(encode({}, 128, 4, noise, {std::vector<u32>(32), std::vector<u8>(640)}).fits);
}

TEST(CompensationMap, DecodingRejectsDamagedData) {
  std::mt19937 random{1};
  BicSampleRun run;
  EXPECT_FALSE(decode_bic_map_run({}, 0, {}, run));
  EXPECT_FALSE(decode_bic_map_run({}, 0x0FFF'FFFF, std::vector<u8>(160), run));
  u32 refused = 0;
  for (int i = 0; i < 1000; ++i) {
    std::vector<u8> noise(random() % 200);
    for (u8& byte : noise) byte = static_cast<u8>(random());
    if (!decode_bic_map_run({}, 1u << 28, noise, run))
      ++refused;
    else
      EXPECT_LT(std::ranges::max(run), 1024u);
  }
  EXPECT_GT(refused, 900u);
}
}  // namespace
