#include "common/hmac_drbg.h"

#include <gtest/gtest.h>

#include <numeric>
#include <string>
#include <vector>

namespace {
std::vector<u8> rising(std::size_t size, u8 first) {
  std::vector<u8> bytes(size);
  std::iota(bytes.begin(), bytes.end(), first);
  return bytes;
}

std::string generate(HmacDrbg& generator, std::size_t size) {
  std::vector<u8> bytes(size);
  EXPECT_TRUE(generator.generate(bytes));
  std::string text;
  for (const u8 byte : bytes) {
    constexpr char kDigits[] = "0123456789abcdef";
    text += {kDigits[byte >> 4], kDigits[byte & 15]};
  }
  return text;
}

// The expected values were computed independently with Python's hmac module.
TEST(HmacDrbg, FollowsTheStandard) {
  HmacDrbg generator;
  ASSERT_TRUE(generator.instantiate(rising(32, 0), rising(8, 0x20), rising(8, 0x40)));
  EXPECT_EQ(generate(generator, 48),
            "5e4e4fc35f2477f5656d2dc6a7149b5891e92f36803b7e2fda90b60fe8d32896"
            "67d261e6787378d098fd30780272092e");
  EXPECT_EQ(generate(generator, 16), "4fbbc6364151e665626570d080e3e88e");
  ASSERT_TRUE(generator.reseed(rising(32, 0x80), rising(4, 0xC0)));
  EXPECT_EQ(generate(generator, 16), "98c656b75459b764192bd82d8e19a18d");
}

TEST(HmacDrbg, RefusesWeakSeedsAndLongOutputs) {
  HmacDrbg generator;
  std::vector<u8> output(16);
  EXPECT_FALSE(generator.generate(output)) << "without entropy";
  EXPECT_FALSE(generator.reseed(rising(32, 0)));
  EXPECT_FALSE(generator.instantiate(rising(31, 0), {}, {}));
  ASSERT_TRUE(generator.instantiate(rising(32, 0), {}, {}));
  EXPECT_FALSE(generator.reseed(rising(31, 0)));
  output.resize(HmacDrbg::kMaxOutputSize + 1);
  EXPECT_FALSE(generator.generate(output));
}
}  // namespace
