#include <gtest/gtest.h>

#include <algorithm>
#include <regex>

#include "host/crashlog.h"
#include "host/image/loader.h"
#include "soc/chip.h"
#include "tests/stops/words.h"

namespace {
class Machine {
 public:
  Machine(const host::Image& image, u64 mistake) : image_(image) {
    chip_.probe.on_read = [=](u64, int) { return mistake; };
    host::load(image, chip_.core, soc::map::kRam);
    chip_.start(soc::map::kRam);
    EXPECT_TRUE(chip_.core.run_for(soc::kSecond, [&] { return at<u32>("_ksq_stop_code", 1)[0] != 0; }))
        << chip_.core.inspector.describe();
  }

  u64 outcome() const { return chip_.probe.words.at(0).offset; }
  std::string expected() {
    return reinterpret_cast<const char*>(chip_.core.inspector.at(chip_.probe.words.at(0).value).data());
  }

  bool kept_its_memory() {
    return std::ranges::all_of(at<u8>("below_stack", 1024), [](u8 byte) { return byte == 0; });
  }

  // An assertion as "file: condition, values".
  std::string message() {
    const auto log = host::read_crash_log(std::as_bytes(at<u8>("crash_log", 8192)));
    if (!log) return "no crash log";
    static const std::regex assertion(
        "ASSERTION FAILED: (\\w+):\\d+(\n\t.*|: \n\t.*, [0-9a-f]+, [0-9a-f]+)\n");
    std::smatch parts;
    if (!std::regex_match(log->message, parts, assertion)) return log->message;
    const std::string condition = parts[2];
    return parts[1].str() + ": " + condition.substr(condition.find('\t') + 1);
  }

 private:
  template <typename Value>
  std::span<const Value> at(const char* symbol, u64 count) {
    const u64 address = image_.symbols.address(symbol).value() + soc::map::kRam;
    const auto memory = chip_.core.memory(address, count * sizeof(Value));
    return {reinterpret_cast<const Value*>(memory.data()), count};
  }

  const host::Image& image_;
  soc::Chip chip_;
};

TEST(Stops, TellWhichMistakeWasMade) {
  for (const char* const name : {"mistakes", "mistakes_release"}) {
    const host::Image image("tests/stops/" + std::string(name));
    for (u64 mistake = 0;; ++mistake) {
      Machine machine(image, mistake);
      if (machine.outcome() == kNoMore) break;
      if (machine.outcome() == kIgnored) continue;
      EXPECT_TRUE(machine.kept_its_memory()) << name << ", " << mistake;
      const std::string expected = machine.expected(), message = machine.message();
      if (expected.empty())
        EXPECT_EQ(message, "") << name << ", " << mistake;
      else
        EXPECT_EQ(message.substr(0, expected.size()), expected) << name << ", " << mistake;
    }
  }
}
}  // namespace
