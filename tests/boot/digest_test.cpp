#include <gtest/gtest.h>

#include "common/reader.h"
#include "common/sha256.h"
#include "host/session.h"

namespace {
TEST(Digest, FirmwareAndHostCalculateTheSameDigest) {
  u8 text[200];
  for (u32 i = 0; i < sizeof text; ++i) text[i] = static_cast<u8>(i * i);
  Sha256 hash;
  hash.add(text);

  soc::Chip chip;
  host::Session session("tests/boot/digest", chip);
  session.start();
  session.run_for(10 * soc::kMillisecond);
  const auto digest = session.variable("test_digest", sizeof(Sha256::Digest));
  EXPECT_EQ(Reader(digest.bytes).read<Sha256::Digest>(), hash.finish());
}
}  // namespace
