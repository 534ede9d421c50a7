// After a failed test, prints the images' last log lines, which often explain the failure.
#include <gtest/gtest.h>

#include <iostream>

#include "host/syslog.h"

namespace {
struct LastLines : testing::EmptyTestEventListener {
  void OnTestStart(const testing::TestInfo&) override { host::extract_last_lines(); }
  void OnTestPartResult(const testing::TestPartResult& result) override {
    if (!result.failed()) return;
    for (const host::LogLine& line : host::extract_last_lines()) std::cout << "  " << to_text(line) << '\n';
  }
};

const bool is_listening = [] {
  testing::UnitTest::GetInstance()->listeners().Append(new LastLines);
  return true;
}();
}  // namespace
