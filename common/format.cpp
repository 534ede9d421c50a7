#include "common/format.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>
#include <string_view>

#include "common/decimal.h"

namespace {
constexpr std::string_view kMinusSign = "-";

class Formatter {
 public:
  Formatter(char* out, std::size_t size, std::va_list arguments) : out_(out), size_(size) {
    va_copy(arguments_, arguments);
  }
  ~Formatter() { va_end(arguments_); }
  Formatter(const Formatter&) = delete;
  int run(const char* text);

 private:
  // The options of a conversion, which are between the % and its letter.
  enum Padding : u8 { kSpacesBefore, kSpacesAfter, kZeros };
  struct Field {
    int width = 0;
    int precision = -1;
    u8 bits = 32;
    Padding padding = kSpacesBefore;
    bool alternate = false;
    std::string_view plus;  // the sign of values that are not negative: empty, "+" or " "

    bool has_default_options() const { return !width && precision < 0 && !alternate; }
  };

  const char* parse_specifier(const char* text);
  const char* parse_number(const char* text, int& number);
  bool put_argument(char kind);
  void put_decimal(u32 word, bool is_signed);
  void put_integer(char kind);
  void put_digits(std::string_view prefix, u64 value, unsigned base, char digit_ten);
  void write_digits(u64 value, int count, unsigned base, char digit_ten);
  // Not inlined, so that the other conversions need no stack for its variables.
  [[gnu::noinline]] void put_double(double value, bool scientific);
  void put_exponent(int exponent);
  void put_string(const char* text);
  void put_text(std::string_view prefix, std::string_view text);
  int begin(std::string_view prefix, int length);

  void put(char character) {
    if (length_ < size_) out_[length_] = character;
    ++length_;
  }
  [[gnu::noinline]] void put(std::string_view text) {
    const std::span<char> space = reserve(text.size());
    std::memcpy(space.data(), text.data(), space.size());
  }
  void pad(char character, int count) {
    if (count > 0) put_repeated(character, count);
  }
  [[gnu::noinline]] void put_repeated(char character, int count) {
    const std::span<char> space = reserve(count);
    std::fill(space.begin(), space.end(), character);
  }
  // Returns the space for the next `count` characters, or for fewer if the buffer is full.
  std::span<char> reserve(std::size_t count) {
    const std::size_t start = std::min(length_, size_);
    length_ += count;
    return {out_ + start, std::min(length_, size_) - start};
  }

  std::va_list arguments_;
  char* out_;
  std::size_t size_;
  std::size_t length_ = 0;
  Field specifier_;
};

int Formatter::run(const char* text) {
  for (;;) {
    if (*text != '%') {
      const char* const plain = text;
      text = strchrnul(text, '%');
      put({plain, text});
      if (!*text) break;
    }
    // Fast path for the most common conversions.
    if (const char plain = text[1]; plain == 'u' || plain == 'd') {
      put_decimal(va_arg(arguments_, u32), plain == 'd');
      text += 2;
      continue;
    }
    const char* const kind = parse_specifier(text + 1);
    if (put_argument(*kind)) {
      text = kind + 1;
    } else {
      put(*text++);  // unknown conversions are printed as they are
    }
  }
  if (size_) out_[std::min(length_, size_ - 1)] = 0;
  return static_cast<int>(length_);
}

const char* Formatter::parse_specifier(const char* text) {
  specifier_ = {};
  if (*text >= 'a' && *text != 'h' && *text != 'l' && *text != 'z')
    return text;  // fast path: there are no flags
  for (bool flags = true; flags; text += flags) switch (*text) {
      case '-': specifier_.padding = kSpacesAfter; break;
      case '0': specifier_.padding = specifier_.padding == kSpacesAfter ? kSpacesAfter : kZeros; break;
      case '#': specifier_.alternate = true; break;
      case '+': specifier_.plus = "+"; break;
      case ' ': specifier_.plus = specifier_.plus.empty() ? " " : specifier_.plus; break;
      default: flags = false;
    }
  text = parse_number(text, specifier_.width);
  if (specifier_.width < 0) {
    specifier_.padding = kSpacesAfter;
    specifier_.width = -specifier_.width;
  }
  if (*text == '.') text = parse_number(text + 1, specifier_.precision);
  if (*text == 'h') specifier_.bits = text[1] == 'h' ? 8 : 16;
  if (*text == 'l' || *text == 'z') specifier_.bits = 64;
  if (specifier_.bits != 32) text += text[0] == text[1] ? 2 : 1;
  return text;
}

const char* Formatter::parse_number(const char* text, int& number) {
  if (*text == '*') {
    number = va_arg(arguments_, int);
    return text + 1;
  }
  for (number = 0; *text >= '0' && *text <= '9'; ++text) number = number * 10 + *text - '0';
  return text;
}

// Writes the next argument with the conversion `kind`. Returns false if there is no such conversion.
bool Formatter::put_argument(char kind) {
  switch (kind) {
    case 'd':
    case 'i':
    case 'u':
    case 'x':
    case 'X':
    case 'o': put_integer(kind); return true;
    case 'p': put_digits("0x", va_arg(arguments_, u64), 16, 'a'); return true;
    case 's': put_string(va_arg(arguments_, const char*)); return true;
    case 'f':
    case 'e': put_double(va_arg(arguments_, double), kind == 'e'); return true;
    case 'c': {
      const char character = static_cast<char>(va_arg(arguments_, int));
      put_text("", {&character, 1});
      return true;
    }
    case '%': put('%'); return true;
    default: return false;
  }
}

// Writes the padding and the prefix before `length` characters. Returns the number of spaces to write after them.
int Formatter::begin(std::string_view prefix, int length) {
  const int prefix_length = static_cast<int>(prefix.size());
  const int padding = specifier_.width - prefix_length - length;
  if (specifier_.padding == kSpacesBefore) pad(' ', padding);
  if (prefix_length) put(prefix);
  if (specifier_.padding == kZeros) pad('0', padding);
  return specifier_.padding == kSpacesAfter ? padding : 0;
}

void Formatter::put_text(std::string_view prefix, std::string_view text) {
  if (specifier_.padding == kZeros) specifier_.padding = kSpacesBefore;
  const int behind = begin(prefix, static_cast<int>(text.size()));
  put(text);
  pad(' ', behind);
}

void Formatter::put_string(const char* text) {
  if (!text) text = "(null)";
  put_text("", {text, specifier_.precision < 0 ? std::strlen(text) : strnlen(text, specifier_.precision)});
}

void Formatter::write_digits(u64 value, int count, unsigned base, char digit_ten) {
  const std::span<char> space = reserve(count);
  for (std::size_t i = count; i--; value /= base) {
    const unsigned digit = value % base;
    if (i < space.size()) space[i] = static_cast<char>(digit < 10 ? '0' + digit : digit_ten + digit - 10);
  }
}

void Formatter::put_decimal(u32 word, bool is_signed) {
  if (is_signed && static_cast<s32>(word) < 0) {
    put('-');
    word = -word;
  }
  int count = 1;
  for (u32 rest = word; rest >= 10; rest /= 10) ++count;
  if (length_ + count > size_) {
    write_digits(word, count, 10, 'a');
    return;
  }
  length_ += count;
  char* place = out_ + length_;
  do *--place = static_cast<char>('0' + word % 10);
  while (word /= 10);
}

void Formatter::put_integer(char kind) {
  const u64 word = specifier_.bits == 64 ? va_arg(arguments_, u64) : va_arg(arguments_, u32);
  const int unused = 64 - specifier_.bits;
  if (kind == 'd' || kind == 'i') {
    const s64 value = static_cast<s64>(word << unused) >> unused;
    put_digits(value < 0 ? kMinusSign : specifier_.plus, value < 0 ? -static_cast<u64>(value) : value, 10,
               'a');
    return;
  }
  const u64 value = word << unused >> unused;
  const bool marked = specifier_.alternate && value;
  switch (kind) {
    case 'x': put_digits(marked ? "0x" : "", value, 16, 'a'); return;
    case 'X': put_digits(marked ? "0X" : "", value, 16, 'A'); return;
    case 'o': put_digits("", value, 8, 'a'); return;
    default: put_digits("", value, 10, 'a'); return;
  }
}

void Formatter::put_digits(std::string_view prefix, u64 value, unsigned base, char digit_ten) {
  int count = 0;
  for (u64 rest = value; rest; rest /= base) ++count;
  if (specifier_.has_default_options() && prefix.empty() && count) {
    write_digits(value, count, base, digit_ten);
    return;
  }
  int zeros = std::max((specifier_.precision < 0 ? 1 : specifier_.precision) - count, 0);
  if (base == 8 && specifier_.alternate) zeros = std::max(zeros, 1);
  if (specifier_.precision >= 0 && specifier_.padding == kZeros) specifier_.padding = kSpacesBefore;
  const int behind = begin(prefix, zeros + count);
  pad('0', zeros);
  write_digits(value, count, base, digit_ten);
  pad(' ', behind);
}

void Formatter::put_double(double value, bool scientific) {
  const std::string_view sign = std::signbit(value) ? kMinusSign : specifier_.plus;
  value = std::abs(value);
  if (!std::isfinite(value)) {
    put_text(sign, std::isnan(value) ? "nan" : "inf");
    return;
  }

  int exponent = 0;
  for (; scientific && value < 0x1p-60 && value != 0; value *= 1e16) exponent -= 16;
  DecimalDigits digits(value);
  int digits_before_point = digits.digits_before_point();
  if (scientific) {
    exponent += digits_before_point - 1;
    for (DecimalDigits rest = digits; value != 0 && rest.next() == 0; digits = rest) --exponent;
    digits_before_point = 1;
  }
  const int precision = specifier_.precision < 0 ? 6 : specifier_.precision;
  const int rounding_position = digits.rounding_position(digits_before_point + precision);
  if (rounding_position < 0) ++(scientific ? exponent : digits_before_point);

  const bool point = precision || specifier_.alternate;
  int exponent_length = 0;
  if (scientific) exponent_length = std::abs(exponent) < 100 ? 4 : 5;
  const int behind = begin(sign, digits_before_point + point + precision + exponent_length);
  for (int i = 0; i < digits_before_point + precision; ++i) {
    const unsigned digit = digits.next();
    unsigned rounded = 0;
    if (rounding_position < 0)
      rounded = i == 0;  // rounding has turned a row of nines into a 1 and zeros
    else if (i <= rounding_position)
      rounded = digit + (i == rounding_position);
    put(static_cast<char>('0' + rounded));
    if (point && i == digits_before_point - 1) put('.');
  }
  if (scientific) put_exponent(exponent);
  pad(' ', behind);
}

void Formatter::put_exponent(int exponent) {
  put('e');
  put(exponent < 0 ? '-' : '+');
  exponent = std::abs(exponent);
  if (exponent >= 100) put(static_cast<char>('0' + exponent / 100));
  put(static_cast<char>('0' + exponent / 10 % 10));
  put(static_cast<char>('0' + exponent % 10));
}
}  // namespace

int format(char* out, std::size_t size, const char* text, std::va_list arguments) {
  return Formatter(out, size, arguments).run(text);
}
