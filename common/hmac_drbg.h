// A deterministic random bit generator: HMAC_DRBG of NIST SP 800-90A with SHA-256. Its output is as unpredictable as the
// entropy that it is given.
#pragma once
#include <array>
#include <span>

#include "common/sha256.h"

class HmacDrbg {
 public:
  static constexpr std::size_t kLeastEntropy = 32, kMostInput = 1 << 16, kMostOutput = 1 << 16;
  static constexpr u64 kReseedInterval = u64{1} << 48;  // requests

  using Bytes = std::span<const u8>;

  // False: the input is too short or too long, and nothing has changed.
  bool instantiate(Bytes entropy, Bytes nonce, Bytes personalization);
  bool reseed(Bytes entropy, Bytes additional = {});
  bool generate(std::span<u8> output);  // or it asks for too much, or wants new entropy first

 private:
  using Digest = Sha256::Digest;

  void use_key(const Digest& key);
  Digest mac(std::initializer_list<Bytes> text) const;
  void update(std::initializer_list<Bytes> input);

  Sha256::State inner_{}, outer_{};  // the hashes behind the key, which many texts share
  Digest value_{};
  u64 requests_ = 0;  // since the last entropy; 0: there was none
};
