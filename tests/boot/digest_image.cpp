// Computes a SHA-256 digest with the processor's cryptographic instructions. The test compares this digest with its
// own.
#include "common/sha256.h"

Sha256::Digest test_digest;

int main() {
  u8 text[200];
  for (u32 i = 0; i < sizeof text; ++i) text[i] = static_cast<u8>(i * i);
  Sha256 hash;
  hash.add(text);
  test_digest = hash.finish();
  for (;;) asm volatile("wfi");
}
