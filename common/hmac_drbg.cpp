#include "common/hmac_drbg.h"

#include <algorithm>

void HmacDrbg::set_key(const Digest& key) {
  constexpr u8 kInner = 0x36, kOuter = 0x5C;
  const auto hash_of = [&](u8 pad) {
    std::array<u8, Sha256::kBlockSize> block;
    block.fill(pad);
    for (std::size_t i = 0; i < key.size(); ++i) block[i] ^= key[i];
    Sha256 hash;
    hash.add(block);
    return hash.state();
  };
  inner_ = hash_of(kInner);
  outer_ = hash_of(kOuter);
}

HmacDrbg::Digest HmacDrbg::mac(std::initializer_list<Bytes> text) const {
  Sha256 inner(inner_), outer(outer_);
  for (const Bytes part : text) inner.add(part);
  outer.add(inner.finish());
  return outer.finish();
}

void HmacDrbg::update(std::initializer_list<Bytes> input) {
  const bool is_empty = std::ranges::all_of(input, [](Bytes part) { return part.empty(); });
  for (const u8 round : {0, 1}) {
    std::array<Bytes, 5> text{value_, Bytes(&round, 1)};
    std::ranges::copy(input, text.begin() + 2);
    set_key(mac({text[0], text[1], text[2], text[3], text[4]}));
    value_ = mac({value_});
    if (is_empty) break;
  }
}

bool HmacDrbg::instantiate(Bytes entropy, Bytes nonce, Bytes personalization) {
  if (entropy.size() < kMinEntropySize ||
      entropy.size() + nonce.size() + personalization.size() > kMaxInputSize)
    return false;
  set_key({});
  value_.fill(1);
  update({entropy, nonce, personalization});
  requests_ = 1;
  return true;
}

bool HmacDrbg::reseed(Bytes entropy, Bytes additional) {
  if (!requests_ || entropy.size() < kMinEntropySize || entropy.size() + additional.size() > kMaxInputSize)
    return false;
  update({entropy, additional});
  requests_ = 1;
  return true;
}

bool HmacDrbg::generate(std::span<u8> output) {
  if (!requests_ || requests_ > kReseedInterval || output.size() > kMaxOutputSize) return false;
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
