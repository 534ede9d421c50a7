// Distributes work to several threads.
#pragma once
#include <future>
#include <vector>

#include "common/types.h"

// Returns the results of `work(0)` to `work(count - 1)`.
template <typename Work>
auto run_parallel(u32 count, Work work) {
  constexpr u32 kThreads = 3;
  std::vector<decltype(work(0))> results(count);
  std::vector<std::future<void>> threads;
  for (u32 thread = 0; thread < kThreads; ++thread)
    threads.push_back(std::async(std::launch::async, [&, thread] {
      for (u32 i = thread; i < count; i += kThreads) results[i] = work(i);
    }));
  for (auto& thread : threads) thread.get();
  return results;
}
