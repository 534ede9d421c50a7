#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <regex>

#include "host/crashlog.h"
#include "host/source_lines.h"
#include "tests/machine.h"
#include "tests/stops/words.h"

namespace {
struct Machine : ProbedMachine {
  Machine(const std::string& name, u64 mistake) : ProbedMachine("tests/stops/" + name, mistake) {
    load();
    run();
    EXPECT_TRUE(chip.core.run_for(soc::kSecond, [&] { return at<u32>("_ksq_stop_code") != 0; }))
        << chip.core.inspector.describe();
  }

  u64 outcome() const { return chip.probe.words.at(0).offset; }
  std::string expected() {
    return reinterpret_cast<const char*>(chip.core.inspector.at(chip.probe.words.at(0).value).data());
  }

  bool is_memory_unchanged() {
    return std::ranges::all_of(at<std::array<u8, 1024>>("below_stack"), [](u8 byte) { return byte == 0; });
  }

  // Returns the message of the crash log; an assertion in the form "file: condition, values".
  std::string message() {
    const auto log = host::read_crash_log(at<std::array<std::byte, 8192>>("crash_log"));
    if (!log) return "no crash log";
    static const std::regex assertion(
        "ASSERTION FAILED: (\\w+):\\d+(\n\t.*|: \n\t.*, [0-9a-f]+, [0-9a-f]+)\n");
    std::smatch parts;
    if (!std::regex_match(log->message, parts, assertion)) return log->message;
    const std::string condition = parts[2];
    return parts[1].str() + ": " + condition.substr(condition.find('\t') + 1);
  }

  // Returns the place of a check that has failed without a message, such as "mtx_init at kernel/threads/c11.cpp:20".
  std::string failed_check() {
    const auto log = host::read_crash_log(at<std::array<std::byte, 8192>>("crash_log"));
    if (!log || !log->calls) return "no backtrace";
    const auto& calls = log->calls->addresses;
    const host::SourceLines lines(image.symbols.program, calls);
    for (std::size_t i = 0; i + 1 < calls.size(); ++i)
      if (const auto callee = lines.at(calls[i]);
          !callee.empty() && callee[0].starts_with("_ksq_check_failed"))
        return lines.at(calls[i + 1]).empty() ? "no line" : lines.at(calls[i + 1])[0];
    return "no check";
  }
};

TEST(Stops, ErrorMessageNamesTheMistakeThatStoppedTheImage) {
  for (const char* const name : {"mistakes", "mistakes_release"}) {
    for (u64 mistake = 0;; ++mistake) {
      Machine machine(name, mistake);
      if (machine.outcome() == kNoMore) break;
      if (machine.outcome() == kIgnored) continue;
      EXPECT_TRUE(machine.is_memory_unchanged()) << name << ", " << mistake;
      const std::string expected = machine.expected(), message = machine.message();
      EXPECT_EQ(expected.empty() ? message : message.substr(0, expected.size()), expected)
          << name << ", " << mistake;
      const std::string check = machine.failed_check();
      EXPECT_FALSE(check.ends_with(":0")) << name << ", " << mistake << ": " << check;
    }
  }
}
}  // namespace
