#include "common/sha256.h"

#include <sha2.h>

#include <algorithm>
#include <bit>
#include <cstring>

#ifdef __aarch64__
#include <arm_neon.h>

namespace {
constexpr u32 kRoundConstants[64] = {
    0x428A2F98, 0x71374491, 0xB5C0FBCF, 0xE9B5DBA5, 0x3956C25B, 0x59F111F1, 0x923F82A4, 0xAB1C5ED5,
    0xD807AA98, 0x12835B01, 0x243185BE, 0x550C7DC3, 0x72BE5D74, 0x80DEB1FE, 0x9BDC06A7, 0xC19BF174,
    0xE49B69C1, 0xEFBE4786, 0x0FC19DC6, 0x240CA1CC, 0x2DE92C6F, 0x4A7484AA, 0x5CB0A9DC, 0x76F988DA,
    0x983E5152, 0xA831C66D, 0xB00327C8, 0xBF597FC7, 0xC6E00BF3, 0xD5A79147, 0x06CA6351, 0x14292967,
    0x27B70A85, 0x2E1B2138, 0x4D2C6DFC, 0x53380D13, 0x650A7354, 0x766A0ABB, 0x81C2C92E, 0x92722C85,
    0xA2BFE8A1, 0xA81A664B, 0xC24B8B70, 0xC76C51A3, 0xD192E819, 0xD6990624, 0xF40E3585, 0x106AA070,
    0x19A4C116, 0x1E376C08, 0x2748774C, 0x34B0BCB5, 0x391C0CB3, 0x4ED8AA4A, 0x5B9CCA4F, 0x682E6FF3,
    0x748F82EE, 0x78A5636F, 0x84C87814, 0x8CC70208, 0x90BEFFFA, 0xA4506CEB, 0xBEF9A3F7, 0xC67178F2};

bool has_sha256_instructions() {
  u64 features;
  asm("mrs %0, ID_AA64ISAR0_EL1" : "=r"(features));
  return features >> 12 & 15;
}

// Each iteration computes four rounds, and the message words for the rounds sixteen later.
[[gnu::target("+crypto")]] void transform(u32* state, const u8* block) {
  uint32x4_t words[4], first = vld1q_u32(state), second = vld1q_u32(state + 4);
  const uint32x4_t first_before = first, second_before = second;
  for (u32 i = 0; i < 4; ++i) words[i] = vreinterpretq_u32_u8(vrev32q_u8(vld1q_u8(block + 16 * i)));
#pragma GCC unroll 16
  for (u32 i = 0; i < 16; ++i) {
    uint32x4_t& now = words[i % 4];
    const uint32x4_t added = vaddq_u32(now, vld1q_u32(kRoundConstants + 4 * i));
    now = vsha256su1q_u32(vsha256su0q_u32(now, words[(i + 1) % 4]), words[(i + 2) % 4], words[(i + 3) % 4]);
    const uint32x4_t old = first;
    first = vsha256hq_u32(first, second, added);
    second = vsha256h2q_u32(second, old, added);
  }
  vst1q_u32(state, vaddq_u32(first, first_before));
  vst1q_u32(state + 4, vaddq_u32(second, second_before));
}
}  // namespace
#else
namespace {
bool has_sha256_instructions() { return false; }
void transform(u32*, const u8*) {}
}  // namespace
#endif

void Sha256::process_block() {
  if (has_sha256_instructions())
    transform(state_.data(), block_.data());
  else
    SHA256Transform(state_.data(), block_.data());
}

void Sha256::add(std::span<const u8> bytes) {
  while (!bytes.empty()) {
    const std::size_t at = size_ % kBlockSize, count = std::min(kBlockSize - at, bytes.size());
    std::copy_n(bytes.data(), count, block_.begin() + at);
    size_ += count;
    bytes = bytes.subspan(count);
    if (size_ % kBlockSize == 0) process_block();
  }
}

// Pads the message with a 1 bit, zeros, and its length in bits.
Sha256::Digest Sha256::finish() {
  static_assert(std::endian::native == std::endian::little);
  constexpr std::size_t kPlaceOfSize = kBlockSize - sizeof(u64);
  std::size_t at = size_ % kBlockSize;
  block_[at++] = 0x80;
  if (at > kPlaceOfSize) {
    std::fill(block_.begin() + at, block_.end(), 0);
    process_block();
    at = 0;
  }
  std::fill(block_.begin() + at, block_.begin() + kPlaceOfSize, 0);
  const u64 bits = __builtin_bswap64(8 * size_);
  std::memcpy(&block_[kPlaceOfSize], &bits, sizeof bits);
  process_block();
  State words;
  std::ranges::transform(state_, words.begin(), [](u32 word) { return __builtin_bswap32(word); });
  return std::bit_cast<Digest>(words);
}
