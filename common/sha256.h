// SHA-256. Uses the processor's instructions for it where they exist.
#pragma once
#include <array>
#include <span>

#include "common/types.h"

class Sha256 {
 public:
  static constexpr std::size_t kBlockSize = 64;
  using State = std::array<u32, 8>;
  using Digest = std::array<u8, 32>;

  constexpr Sha256() = default;
  constexpr explicit Sha256(const State& after_a_block) : state_(after_a_block), size_(kBlockSize) {}

  void add(std::span<const u8> bytes);
  Digest finish();
  // Returns the state after the complete blocks so far. If several texts begin with the same block, the constructor
  // above can continue from this state.
  const State& state() const { return state_; }

 private:
  void process_block();

  State state_{0x6A09E667, 0xBB67AE85, 0x3C6EF372, 0xA54FF53A,
               0x510E527F, 0x9B05688C, 0x1F83D9AB, 0x5BE0CD19};
  u64 size_ = 0;
  std::array<u8, kBlockSize> block_{};
};
