#include "display/burnin/digest.h"

#include <gtest/gtest.h>

#include <string>

#include "common/md5.h"

namespace {
u64 now = 0x0102'0304'0506'0708;
}
u64 _ksq_timebase_now() { return now; }

namespace {
using Digest = Md5Digest;

Digest digest_of(std::size_t length, u8 last) {
  std::array<u8, 32> input{};
  input[length ? length - 1 : 0] = last;
  Digest digest;
  make_bic_digest({}, digest, std::span(input).first(length));
  return digest;
}

TEST(BicDigest, HashesAConstantTextThenTheTimeThenTheInput) {
  std::string text = "each subpixel ages on its own, and whoever knows its past can mend.";
  text.resize(80);
  text += "\x08\x07\x06\x05\x04\x03\x02\x01";
  for (const std::string input : {"", "abc"}) {
    const std::string all = text + input;
    Digest digest;
    make_bic_digest({}, digest, std::span(reinterpret_cast<const u8*>(input.data()), input.size()));
    EXPECT_EQ(digest, md5({std::span(reinterpret_cast<const u8*>(all.data()), all.size())}));
  }
}

TEST(BicDigest, IgnoresInputAfterTheFirstTwentyBytes) {
  EXPECT_NE(digest_of(20, 1), digest_of(20, 2));
  EXPECT_EQ(digest_of(21, 1), digest_of(21, 2));
  const Digest before = digest_of(4, 1);
  ++now;
  EXPECT_NE(digest_of(4, 1), before);
}
}  // namespace
