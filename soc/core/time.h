// Time on the simulated chip: nanoseconds since it was switched on. Each instruction takes one nanosecond.
#pragma once
#include "common/types.h"

namespace soc {

using Time = u64;

constexpr Time kMicrosecond = 1'000;
constexpr Time kMillisecond = 1'000'000;
constexpr Time kSecond = 1'000'000'000;
constexpr Time kNever = ~Time{0} / 2;  // later than any real time; adding to it does not overflow

}  // namespace soc
