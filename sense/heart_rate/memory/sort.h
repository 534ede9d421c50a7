// Quicksort that only recurses into the shorter part, which limits its stack usage.
#pragma once
#include <span>
#include <utility>

#include "common/types.h"

// `le` returns whether its first argument may precede the second one.
template <typename T, typename Order>
void sort_recursive_f32(std::span<T> s, Order le) {
  while (s.size() > 2) {
    std::swap(s[s.size() / 2], s.back());
    std::size_t left = 0;
    for (std::size_t i = 0; i + 1 < s.size(); ++i)
      if (le(s[i], s.back())) std::swap(s[i], s[left++]);
    std::swap(s[left], s.back());
    const std::span<T> before = s.first(left), behind = s.subspan(left + 1);
    const bool is_before_shorter = before.size() < behind.size();
    sort_recursive_f32(is_before_shorter ? before : behind, le);
    s = is_before_shorter ? behind : before;
  }
  if (s.size() == 2 && !le(s[0], s[1])) std::swap(s[0], s[1]);
}
