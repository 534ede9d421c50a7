#include "common/format.h"

#include <gtest/gtest.h>

#include <array>
#include <climits>
#include <cmath>
#include <cstdio>
#include <random>
#include <string>
#include <string_view>

#include "common/types.h"

namespace {
struct Result {
  int length;
  std::array<char, 400> text;
  bool operator==(const Result& other) const { return length == other.length && text == other.text; }
};

using Formatter = int(char*, std::size_t, const char*, std::va_list);

Result run(Formatter formatter, std::size_t room, const char* text, std::va_list arguments) {
  Result result;
  result.text.fill('~');
  std::va_list copy;
  va_copy(copy, arguments);
  result.length = formatter(result.text.data(), room, text, copy);
  va_end(copy);
  return result;
}

// The expected result is that of the C library.
void compare(const char* text, ...) {
  std::va_list arguments;
  va_start(arguments, text);
  for (const std::size_t room : {400, 9, 1, 0}) {
    const auto ours = run(format, room, text, arguments);
    const auto expected = run(vsnprintf, room, text, arguments);
    EXPECT_TRUE(ours == expected) << text << " in " << room << " bytes\n"
                                  << ours.length << " " << ours.text.data() << "\n"
                                  << expected.length << " " << expected.text.data();
  }
  va_end(arguments);
}

TEST(Format, AgreesWithTheCLibrary) {
  compare("");
  compare("100%% of %s, %c%c", "nothing", 'o', 'k');
  compare("ASSERTION FAILED: %s:%d: \n\t%s, %llx, %llx\n", "heap", 12, "block != 0", 1ull, ULLONG_MAX);
  compare("%s wdog on>%llums,t=%llu,r=0x%08x,s=0x%08x", "dev", 5ull, 1234567890123ull, 0x12, 0u);
  compare("MMU out of tables: %zu,%zu,%u", std::size_t{72}, std::size_t{72}, 0u);
  compare("[%5d|%-5d|%05d|%+d|% d|%+ d]", 42, 42, 42, 42, 42, -42);
  compare("[%.3d|%8.3d|%-8.3d|%+.3d|%.0d]", 7, 7, 7, 7, 0);
  compare("[%*d|%-*d|%*d|%.*d|%.*d]", 6, 1, 6, 1, -6, 1, 3, 1, -3, 1);
  compare("[%x|%X|%#x|%#X|%#x|%#08x|%#o|%o|%#o|%#04x]", 255, 255, 255, 255, 0, 255, 8, 8, 0, 5);
  compare("[%hhd|%hhu|%hd|%hu|%ld|%lu|%lld|%zx]", 300, 300, 70000, 70000, LONG_MIN, ULONG_MAX, LLONG_MAX,
          SIZE_MAX);
  compare("[%d|%i|%u]", INT_MIN, INT_MAX, UINT_MAX);
  compare("[%10s|%-10s|%.2s|%10.2s|%.*s|%c|%3c|%-3c]", "text", "text", "text", "text", 3, "text", 'a', 'b',
          'c');
  compare("[%s]", static_cast<const char*>(nullptr));
  compare("[%p|%20p]", "", "");
  compare("[%f|%.0f|%.2f|%10.3f|%-10.3f|%+010.3f|%#.0f]", 3.14159, 2.5, 0.125, 1.0, 1.0, 1.0, 1.0);
  compare("[%.0f|%.0f|%.0f|%.1f|%.2f|%.3f]", 0.5, 1.5, 0.50000001, 9.95, 99.995, 999.9996);
  compare("[%f|%5f|%-5f|%05f|%f]", INFINITY, -INFINITY, INFINITY, INFINITY, static_cast<double>(NAN));
  compare("[%f|%f|%.10f|%.40f]", 0.0, -0.0, 1e-7, 0.1);
  compare("[%e|%.2e|%.0e|%12.2e|%-12.2e|%012.2e|%#.0e]", 12345.678, 9.995e9, 5.5, 1.0, -1.0, -1.0, 1.0);
  compare("[%.2e|%e|%.2e|%.2e|%.2e]", 0.0, 7e-6, 1e-300, 1e300, 9.999e99);
  compare("[%f]", 1e22);
}

TEST(Format, PrintsUnknownConversionsUnchanged) {
  char text[16];
  const auto print = [&](const char* what, ...) {
    std::va_list arguments;
    va_start(arguments, what);
    const int length = format(text, sizeof text, what, arguments);
    va_end(arguments);
    return length;
  };
  EXPECT_EQ(print("%y %d", 1), 4);
  EXPECT_STREQ(text, "%y 1");
  EXPECT_EQ(print("5%"), 2);
  EXPECT_STREQ(text, "5%");
}

class RandomFormat : public testing::Test {
 protected:
  int below(int limit) { return static_cast<int>(random_() % limit); }

  // Returns a % with random flags, width and precision.
  std::string field(std::string_view flags) {
    std::string text = "%";
    for (const char flag : flags)
      if (below(3) == 0) text += flag;
    if (below(2)) text += std::to_string(1 + below(20));
    if (below(2)) text += "." + std::to_string(below(12));
    return text;
  }

  std::mt19937_64 random_{1};
};

TEST_F(RandomFormat, IntegersAgreeWithTheCLibrary) {
  const std::array<std::string, 6> kinds{"d", "i", "u", "x", "X", "o"};
  const std::array<std::string, 6> sizes{"", "hh", "h", "l", "ll", "z"};
  for (int i = 0; i < 20000 && !HasFailure(); ++i) {
    const int kind = below(6);
    const auto text = field(kind < 2 ? "-0+ " : kind == 2 ? "-0" : "-0#") + sizes[below(6)] + kinds[kind];
    compare(text.c_str(), random_() >> below(64));
  }
}

TEST_F(RandomFormat, DoublesAgreeWithTheCLibrary) {
  for (int i = 0; i < 50000 && !HasFailure(); ++i) {
    const double exact =
        std::ldexp(static_cast<double>(static_cast<s64>(random_()) >> below(64)), -below(70));
    const double decimal = std::round(exact * 1000) / 1000;
    compare((field("-0+ #") + (below(2) ? "f" : "e")).c_str(), below(2) ? exact : decimal);
  }
}
}  // namespace
