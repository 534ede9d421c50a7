// A deterministic random bit generator: HMAC_DRBG of NIST SP 800-90A with SHA-256. Its output is as unpredictable as
// the entropy that seeds it.
#pragma once
#include <array>
#include <span>

#include "common/sha256.h"

class HmacDrbg {
 public:
  static constexpr std::size_t kMinEntropySize = 32, kMaxInputSize = 1 << 16, kMaxOutputSize = 1 << 16;
  static constexpr u64 kReseedInterval = u64{1} << 48;  // number of requests that one seed allows

  using Bytes = std::span<const u8>;

  // instantiate() and reseed() return false, and change nothing, if an input is too short or too long.
  bool instantiate(Bytes entropy, Bytes nonce, Bytes personalization);
  bool reseed(Bytes entropy, Bytes additional = {});
  // Returns false if `output` is too long, or if the generator needs a new seed first.
  bool generate(std::span<u8> output);

 private:
  using Digest = Sha256::Digest;

  void set_key(const Digest& key);
  Digest mac(std::initializer_list<Bytes> text) const;
  void update(std::initializer_list<Bytes> input);

  Sha256::State inner_{}, outer_{};  // hash states after the key's blocks, reused for all texts
  Digest value_{};
  u64 requests_ = 0;  // number of requests since the last seed; 0: not seeded yet
};
