#include <gtest/gtest.h>

#include "kernel/protocol/crashlog_format.h"
#include "kernel/protocol/register_frame.h"
#include "tests/boot/machine.h"

namespace {

using Values = std::vector<u64>;
const std::string kLoad = "load";

struct Faulty : Machine {
  explicit Faulty(Exception what) : Machine("exceptions", chip::kRamAddress, static_cast<u64>(what)) {
    load();
    run();
  }

  u32 exception_class() const { return static_cast<u32>(reported(kCrashSyndrome).at(0)) >> 26; }
  std::string crashed_in() const { return function_at(reported(kCrashPc).at(0)); }
  std::string function_at(u64 address) const {
    const std::string name = image.symbols.function_at(address);
    return name.substr(0, name.find(" + "));
  }
};

TEST(Exceptions, AHandlerCanSkipTheInstruction) {
  Faulty machine(Exception::skipped);
  ASSERT_TRUE(machine.run_until(kDone));
  EXPECT_EQ(machine.reported(kHandler), Values{kDataAbort});
  EXPECT_EQ(machine.reported(kLoaded), Values{1}) << "as before the load";
  EXPECT_EQ(machine.reported(kPreserved), Values{1});
}

TEST(Exceptions, AHandlerCanRepairTheCauseAndRetry) {
  Faulty machine(Exception::retried);
  ASSERT_TRUE(machine.run_until(kDone));
  EXPECT_EQ(machine.reported(kHandler), Values{kDataAbort});
  EXPECT_EQ(machine.reported(kLoaded), Values{kLoadedByHandler});
}

TEST(Exceptions, AThreadWokenByAHandlerRunsAtOnce) {
  Faulty machine(Exception::waking);
  ASSERT_TRUE(machine.run_until(kGoing));
  EXPECT_EQ(machine.reported(kWokenByRegisterRead).size(), 1u);
}

TEST(Exceptions, AsynchronousAbortsAreHandled) {
  Faulty machine(Exception::asynchronous);
  ASSERT_TRUE(machine.run_until(kGoing));
  machine.chip.core.raise_serror();
  ASSERT_TRUE(machine.run_until(kDone));
  EXPECT_EQ(machine.reported(kHandler), Values{kAsynchronousAbort});
}

TEST(Exceptions, UnhandledExceptionsStopTheImage) {
  const struct {
    Exception what;
    ExceptionType type;
    u32 exception_class;
    std::string function;
    Values handled = {};
  } cases[] = {{Exception::undefined_instruction, kUndefinedInstruction, 0x00, "main"},
               {Exception::watched, kUndefinedInstruction, 0x00, "main", {kUndefinedInstruction}},
               {Exception::unmapped, kDataAbort, 0x25, kLoad},
               {Exception::overflow, kDataAbort, 0x25, "overflow"},
               {Exception::thread_overflow, kDataAbort, 0x25, "overflow"}};
  for (const auto& expected : cases) {
    Faulty machine(expected.what);
    ASSERT_TRUE(machine.run_until(kCrashSyndrome));
    EXPECT_EQ(machine.reported(kCrashed), Values{expected.type});
    EXPECT_EQ(machine.exception_class(), expected.exception_class);
    EXPECT_EQ(machine.crashed_in(), expected.function);
    EXPECT_EQ(machine.reported(kHandler), expected.handled);
    machine.chip.core.run_for(soc::kMillisecond);
    EXPECT_EQ(machine.reported(kLogComplete), Values{expected.type});
    EXPECT_EQ(machine.at<u32>("_ksq_stop_code"), u32{KSQ_STOP_EXCEPTION});
    EXPECT_TRUE(machine.reported(kDone).empty());
    EXPECT_EQ(machine.at("__ksq_irq_stack"), kUntouchedStack) << "writing the crash log takes too much of it";
  }
}

TEST(Exceptions, AHandlerThatFaultsIsNotCalledAgain) {
  Faulty machine(Exception::nested);
  machine.chip.core.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.reported(kHandler), Values{kDataAbort});
  EXPECT_EQ(machine.crashed_in(), kLoad);
  EXPECT_EQ(machine.at<u32>("_ksq_stop_code"), u32{KSQ_STOP_EXCEPTION});
}

TEST(Exceptions, ABacktraceNamesTheCallers) {
  Faulty machine(Exception::backtrace);
  ASSERT_TRUE(machine.run_until(kDone));
  std::vector<std::string> names;
  for (const u64 site : machine.reported(kCallSite)) names.push_back(machine.function_at(site));
  EXPECT_EQ(names, (std::vector<std::string>{"main", "_ksq_arm_start_bootstrap_area"}));
}

}  // namespace
