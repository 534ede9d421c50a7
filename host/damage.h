// Tests a reader with damaged input: calls it with 3000 randomly damaged copies of the same bytes.
#pragma once
#include <functional>
#include <random>
#include <span>
#include <vector>

#include "common/types.h"

namespace host {

inline void test_with_damaged_data(std::span<const std::byte> good,
                                   const std::function<void(std::span<const std::byte>)>& reader) {
  std::mt19937 random(1);
  for (int round = 0; round < 3000; ++round) {
    std::vector bad(good.begin(), good.begin() + random() % (good.size() + 1));
    for (u32 i = random() % 4; i && !bad.empty(); --i)
      bad[random() % bad.size()] = static_cast<std::byte>(random() % 2 ? random() : 0xFF);
    reader(bad);
  }
}

}  // namespace host
