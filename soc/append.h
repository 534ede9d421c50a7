// Appends the bytes of a record to a vector.
#pragma once
#include <type_traits>
#include <vector>

#include "common/types.h"

namespace soc {

template <typename T>
void append(std::vector<u8>& bytes, const T& record) {
  static_assert(std::is_trivially_copyable_v<T>);
  const u8* const first = reinterpret_cast<const u8*>(&record);
  bytes.insert(bytes.end(), first, first + sizeof record);
}

}  // namespace soc
