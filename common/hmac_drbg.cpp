#include "common/hmac_drbg.h"

#include <sha2.h>

#include <algorithm>

void HmacDrbg::use_key(const Digest& key) {
  constexpr u8 kInner = 0x36, kOuter = 0x5C;
  const auto hash_of = [&](u8 pad) {
    std::array<u8, SHA256_BLOCK_LENGTH> block;
    block.fill(pad);
    for (std::size_t i = 0; i < key.size(); ++i) block[i] ^= key[i];
    SHA2_CTX hash;
    SHA256Init(&hash);
    SHA256Update(&hash, block.data(), block.size());
    return std::to_array(hash.state.st32);
  };
  inner_ = hash_of(kInner);
  outer_ = hash_of(kOuter);
}

HmacDrbg::Digest HmacDrbg::mac(std::initializer_list<Bytes> text) const {
  const auto go_on = [](SHA2_CTX& hash, const std::array<u32, 8>& state) {
    hash = {};
    std::ranges::copy(state, hash.state.st32);
    hash.bitcount[0] = 8 * SHA256_BLOCK_LENGTH;
  };
  SHA2_CTX hash;
  Digest digest;
  go_on(hash, inner_);
  for (const Bytes part : text) SHA256Update(&hash, part.data(), part.size());
  SHA256Final(digest.data(), &hash);
  go_on(hash, outer_);
  SHA256Update(&hash, digest.data(), digest.size());
  SHA256Final(digest.data(), &hash);
  return digest;
}

void HmacDrbg::update(std::initializer_list<Bytes> input) {
  const bool is_empty = std::ranges::all_of(input, [](Bytes part) { return part.empty(); });
  for (const u8 round : {0, 1}) {
    std::array<Bytes, 5> text{value_, Bytes(&round, 1)};
    std::ranges::copy(input, text.begin() + 2);
    use_key(mac({text[0], text[1], text[2], text[3], text[4]}));
    value_ = mac({value_});
    if (is_empty) break;
  }
}

bool HmacDrbg::instantiate(Bytes entropy, Bytes nonce, Bytes personalization) {
  if (entropy.size() < kLeastEntropy || entropy.size() + nonce.size() + personalization.size() > kMostInput)
    return false;
  use_key({});
  value_.fill(1);
  update({entropy, nonce, personalization});
  requests_ = 1;
  return true;
}

bool HmacDrbg::reseed(Bytes entropy, Bytes additional) {
  if (!requests_ || entropy.size() < kLeastEntropy || entropy.size() + additional.size() > kMostInput)
    return false;
  update({entropy, additional});
  requests_ = 1;
  return true;
}

bool HmacDrbg::generate(std::span<u8> output) {
  if (!requests_ || requests_ > kReseedInterval || output.size() > kMostOutput) return false;
  while (!output.empty()) {
    value_ = mac({value_});
    const std::size_t size = std::min(output.size(), value_.size());
    std::copy_n(value_.begin(), size, output.begin());
    output = output.subspan(size);
  }
  update({});
  ++requests_;
  return true;
}
