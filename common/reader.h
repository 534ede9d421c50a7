// Reads little-endian records from untrusted bytes, one after the other. Past the end it returns zeros and remembers
// the failure, so that a complete message can be read first and checked once.
#pragma once
#include <cstring>
#include <span>
#include <type_traits>

#include "common/types.h"

class Reader {
 public:
  explicit Reader(std::span<const std::byte> bytes) : bytes_(bytes) {}

  template <typename T>
  T read() {
    static_assert(std::is_trivially_copyable_v<T>);
    T value{};
    if (const auto from = read_bytes(sizeof value); !from.empty())
      std::memcpy(&value, from.data(), sizeof value);
    return value;
  }

  // Returns the next `size` bytes, or none if there are fewer.
  std::span<const std::byte> read_bytes(std::size_t size) {
    if (size > bytes_.size() || failed_) {
      failed_ = true;
      return {};
    }
    const auto taken = bytes_.first(size);
    bytes_ = bytes_.subspan(size);
    return taken;
  }

  std::size_t remaining() const { return bytes_.size(); }
  bool failed() const { return failed_; }

 private:
  std::span<const std::byte> bytes_;
  bool failed_ = false;
};
