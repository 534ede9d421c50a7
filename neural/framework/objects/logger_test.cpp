#include "neural/framework/objects/logger.h"

#include <gtest/gtest.h>

#include <string>

namespace {
struct Message : testing::Test {
  [[gnu::format(printf, 4, 5)]] std::string build(std::size_t size, CLogger::SourceLocation place,
                                                  const char* format, ...) {
    std::string buffer(size, '#');
    std::va_list arguments;
    va_start(arguments, format);
    const int used = CLogger::BuildMessageString(buffer.data(), size, "ERR: ", place, format, arguments);
    va_end(arguments);
    EXPECT_EQ(buffer.substr(static_cast<std::size_t>(used)),
              std::string(size - static_cast<std::size_t>(used), '#'));
    return buffer.substr(0, static_cast<std::size_t>(used));
  }
  CLogger logger{std::vprintf, std::vsnprintf};
};

TEST_F(Message, ContainsItsSourcePosition) {
  EXPECT_EQ(build(128, {"mill.cpp", 47}, "%s", "Invalid Index"),
            std::string("ERR: mill.cpp, 47: Invalid Index\n") + '\0');
  EXPECT_EQ(build(128, {}, "%d", 5), std::string("ERR: : 5\n") + '\0');
}

TEST_F(Message, EndsWithALineFeedEvenIfTruncated) {
  const std::string whole = "ERR: a, 1: text";
  for (std::size_t size = 3; size < 20; ++size)
    EXPECT_EQ(build(size, {"a", 1}, "text"), whole.substr(0, size - 2) + "\n" + '\0') << size;
  EXPECT_EQ(build(2, {"a", 1}, "text"), "");
}

TEST_F(Message, IsOnlyWrittenWhileEnabled) {
  CLogger::errorEnabled = false;
  EXPECT_EQ(CLogger::Error("ERR: ", "a", 1, "x"), 0);
  CLogger::errorEnabled = true;
  EXPECT_EQ(CLogger::Error("ERR: ", "a", 1, "x"), 13);
  EXPECT_EQ(CLogger::Assert("ASSERT: ", nullptr, 0, "x"), 12);
  EXPECT_EQ(gCLoggerAsserted, 1u);
}
}  // namespace
