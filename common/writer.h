// Writes little-endian records into a space of fixed size. A record that does not fit is omitted completely, and the
// writer remembers the failure.
#pragma once
#include <cstring>
#include <span>
#include <type_traits>

#include "common/types.h"

class Writer {
 public:
  explicit Writer(std::span<u8> space) : space_(space) {}

  template <typename T>
  bool write(const T& value) {
    static_assert(std::is_trivially_copyable_v<T>);
    return write(&value, sizeof value);
  }
  bool write(const void* bytes, std::size_t size) {
    if (size > remaining()) {
      fits_ = false;
      return false;
    }
    std::memcpy(space_.data() + used_, bytes, size);
    used_ += size;
    return true;
  }
  bool write_as_much_as_fits(const void* bytes, std::size_t size) {  // writes as many of the bytes as fit
    const bool is_whole = write(bytes, size);
    if (!is_whole) write(bytes, remaining());
    return is_whole;
  }
  void skip(std::size_t size) { used_ += size < remaining() ? size : remaining(); }

  std::span<u8> free_space() const { return space_.subspan(used_); }
  std::size_t remaining() const { return space_.size() - used_; }
  std::size_t used() const { return used_; }
  bool fits() const { return fits_; }

 private:
  std::span<u8> space_;
  std::size_t used_ = 0;
  bool fits_ = true;
};
