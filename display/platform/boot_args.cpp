#include "display/platform/boot_args.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string_view>

namespace {
// Arguments whose names begin with `_` have texts as values. This is the maximum length of such a value, not of the
// name.
constexpr int kMaxTextLength = 16;

char text[608 + 1];
int length = 0;

bool is_blank(char character) { return character == ' ' || character == '\t'; }
bool is_token_end(char character) { return character == 0 || is_blank(character); }

const char* skip_blanks(const char* at) {
  while (is_blank(*at)) ++at;
  return at;
}
const char* end_of_token(const char* at) {
  while (!is_token_end(*at)) ++at;
  return at;
}

unsigned digit_value(char character) {
  if (character >= '0' && character <= '9') return character - '0';
  const char letter = character | 0x20;
  return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : 16;
}

unsigned skip_base_prefix(const char*& at) {  // returns the base of the number that follows the prefix
  if (*at != '0') return 10;
  if (at[1] != 'x' && at[1] != 'b') return 8;
  at += 2;
  return at[-1] == 'x' ? 16 : 2;
}

// Returns the number of bits by which the suffix (K, M or G) shifts the value.
unsigned skip_unit_suffix(const char*& at) {
  switch (*at) {
    case 'K':
    case 'k': ++at; return 10;
    case 'M':
    case 'm': ++at; return 20;
    case 'G':
    case 'g': ++at; return 30;
    default: return 0;
  }
}

std::optional<u64> number(const char* at) {
  const bool is_negative = *at == '-';
  at += is_negative;
  const unsigned base = skip_base_prefix(at);
  const char* const digits = at;
  u64 value = 0;
  for (; digit_value(*at) < base; ++at) value = value * base + digit_value(*at);
  if (at == digits) return std::nullopt;
  value <<= skip_unit_suffix(at);
  if (!is_token_end(*at)) return std::nullopt;
  return is_negative ? -value : value;
}

void store_text(const char* value, void* out, int size, int limit) {
  if (size > 0) copy_boot_arg_token(value, static_cast<char*>(out), std::min(size - 1, limit));
}
}  // namespace

void load_boot_args(const char* source, std::size_t capacity) {
  capacity = std::min(capacity, sizeof text - 1);
  length = static_cast<int>(strnlen(source, capacity));
  std::memcpy(text, source, length);
  text[length] = 0;
}

bool parse_boot_arg(const char* name, void* out, int size) {
  if (length <= size) return false;
  bool found = false;
  const char* next;
  for (const char* at = skip_blanks(text); *at; at = skip_blanks(next)) {
    next = end_of_token(at);
    const char* const equals = std::find(at, next, '=');
    const bool is_flag = *at == '-';
    if (std::string_view(at, equals) != name || (equals == next && !is_flag)) continue;
    if (is_flag) {
      store_boot_arg_value(1, out, size);
      return true;
    }
    const char* const value = equals + 1;
    if (*at == '_') {
      store_text(value, out, size, kMaxTextLength);
      return true;
    }
    if (const auto parsed = number(value))
      store_boot_arg_value(*parsed, out, size);
    else
      store_text(value, out, size, size);
    found = true;
  }
  return found;
}

void copy_boot_arg_token(const char* source, char* destination, int n) {
  for (; n > 0 && !is_token_end(*source); --n) *destination++ = *source++;
  *destination = 0;
}

void store_boot_arg_value(u64 value, void* out, int size) {
  std::memcpy(out, &value, size == sizeof value ? sizeof value : std::clamp(size, 0, 4));
}
