#include "common/sha256.h"

#include <gtest/gtest.h>
#include <sha2.h>

#include <string>
#include <vector>

namespace {
TEST(Sha256, AgreesWithTheSystemLibrary) {
  for (const std::size_t size : {0, 1, 55, 56, 63, 64, 65, 119, 120, 1000}) {
    std::vector<u8> text(size);
    for (std::size_t i = 0; i < size; ++i) text[i] = static_cast<u8>(i * i);
    SHA2_CTX context;
    Sha256::Digest expected;
    SHA256Init(&context);
    SHA256Update(&context, text.data(), size);
    SHA256Final(expected.data(), &context);

    Sha256 hash;
    const std::span all(text);
    hash.add(all.first(size / 3));
    hash.add(all.subspan(size / 3));
    EXPECT_EQ(hash.finish(), expected) << size;
  }
}
}  // namespace
