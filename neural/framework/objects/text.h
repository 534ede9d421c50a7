// A short text assembled with printf formats. Text that does not fit is cut.
#pragma once
#include <algorithm>

#include "common/format.h"
#include "common/types.h"

template <u32 size>
class FormattedText {
 public:
  [[gnu::format(printf, 2, 3)]] FormattedText& add(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const int length = ::format(text_ + length_, size - length_, format, arguments);
    va_end(arguments);
    if (length > 0) length_ = std::min(length_ + static_cast<u32>(length), size - 1);
    return *this;
  }
  operator const char*() const { return text_; }
  u32 length() const { return length_; }

 private:
  char text_[size] = {};
  u32 length_ = 0;
};
