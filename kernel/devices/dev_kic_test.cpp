#include "kernel/devices/dev_kic.h"

#include <gtest/gtest.h>

#include <functional>
#include <list>
#include <vector>

#include "kernel/core/interrupts.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/native/interrupts.h"
#include "kernel/native/registers.h"
#include "kernel/native/stopped.h"
#include "kernel/power/power.h"
#include "soc/interrupt_controller.h"

namespace {
bool irq_level;
u32 entered_state = KSQ_POWER_SLEEP_UNREACHABLE;
}  // namespace
bool _ksq_is_irq_pending() { return irq_level; }
u32 _ksq_power_state_being_entered() { return entered_state; }

namespace {
constexpr u64 kWindow = 0x2000'0000;
constexpr u32 kLine = 0x1'0025, kOther = 0x1'0003, kMailbox = 0x4'0002, kGroup = 0x7'0008;

struct Handler {
  static void call(void* self) { static_cast<Handler*>(self)->run(); }
  void run() {
    ++runs;
    if (action) action();
  }
  int runs = 0;
  std::function<void()> action;
};

class InterruptControllerTest : public testing::Test {
 protected:
  using Methods = InterruptController::Methods;

  InterruptControllerTest() {
    model.irq = [](bool level) { irq_level = level; };
    device.methods = kInterruptControllerMethods;
    KSQ_dev_configure_mmio(&device, kWindow, 0x1000);
    EXPECT_EQ(_ksq_dev_control(&device, KSQ_DEV_INIT), KSQ_ST_OK);
  }

  void attach(u32 line, Handler& handler) {
    EXPECT_EQ(Methods::attach(&device, line, Handler::call, &handler), KSQ_ST_OK);
  }
  bool enable(u32 line, bool on) { return Methods::set_enabled(&device, line, on); }
  void dispatch(u32 kind = 0) {
    native_interrupts_enabled = false;
    Methods::dispatch(&device, kind);
    native_interrupts_enabled = true;
  }

  soc::InterruptController model;
  NativeRegisterWindow window{kWindow, 0x1000, model};
  InterruptController& device = new_device();

 private:
  static InterruptController& new_device() {  // the device's memory is never freed
    static auto& devices = *new std::list<InterruptController>;
    return devices.emplace_back();
  }
};

TEST_F(InterruptControllerTest, AcceptsOnlyExistingLines) {
  for (const u32 line : {0x1'0000u, 0x1'007Fu, 0x4'000Bu, 0x6'03FFu, 0x7'000Fu})
    EXPECT_EQ(Methods::attach(&device, line, nullptr, nullptr), KSQ_ST_OK) << std::hex << line;
  for (const u32 line :
       {0u, 5u, 0x1'0080u, 0x2'0000u, 0x3'0000u, 0x4'000Cu, 0x5'0000u, 0x7'0010u, 0xFFFF'FFFFu})
    EXPECT_EQ(Methods::attach(&device, line, nullptr, nullptr), KSQ_ST_INVALID) << std::hex << line;
}

TEST_F(InterruptControllerTest, HandlesAllPendingLinesAndEnablesThemAgain) {
  Handler line, other, mailbox, group;
  attach(kLine, line);
  attach(kOther, other);
  attach(kMailbox, mailbox);
  attach(0x7'000C, group);  // serves the whole group: the eight lines from kGroup on
  EXPECT_FALSE(enable(kLine, true));
  EXPECT_TRUE(enable(kLine, true));
  line.action = [&] {
    EXPECT_TRUE(Methods::is_being_handled(&device, kLine));
    EXPECT_EQ(Methods::current(&device), kLine);
    model.set_interrupt_line(kLine, false);
  };
  mailbox.action = [&] { model.set_interrupt_line(kMailbox, false); };
  group.action = [&] {
    EXPECT_TRUE(Methods::is_being_handled(&device, 0x7'000A));
    model.set_interrupt_line(kGroup, false);
  };

  for (const u32 raised : {kLine, kOther, kMailbox, kGroup}) model.set_interrupt_line(raised, true);
  dispatch();
  EXPECT_FALSE(Methods::is_being_handled(&device, InterruptController::kNoLine));
  EXPECT_EQ(std::vector({line.runs, other.runs, mailbox.runs, group.runs}), std::vector({1, 0, 1, 1}));
  EXPECT_FALSE(model.is_masked(kLine) || model.is_masked(kGroup));
  EXPECT_FALSE(irq_level);
}

TEST_F(InterruptControllerTest, KeepsDisabledAndUnhandledLinesMasked) {
  Handler handler;
  attach(kLine, handler);
  enable(kLine, true);
  enable(kOther, true);
  handler.action = [&] { EXPECT_TRUE(enable(kLine, false)); };
  model.set_interrupt_line(kLine, true);
  model.set_interrupt_line(kOther, true);
  dispatch();
  EXPECT_TRUE(model.is_masked(kLine) && model.is_masked(kOther));

  handler.action = [&] {
    EXPECT_TRUE(enable(kLine, false));
    EXPECT_FALSE(enable(kLine, true));
    model.set_interrupt_line(kLine, false);
  };
  EXPECT_FALSE(enable(kLine, true));
  dispatch();
  EXPECT_FALSE(model.is_masked(kLine));
}

TEST_F(InterruptControllerTest, SoftwareCanRaiseOnlyLinesConfiguredForIt) {
  Handler handler;
  const auto raise = [&](u32 line) { return Methods::raise(&device, line); };
  EXPECT_EQ(Methods::configure(&device, kMailbox, 0x200), KSQ_ST_OK);
  EXPECT_EQ(raise(kMailbox), KSQ_ST_INVALID);
  EXPECT_EQ(raise(kLine), KSQ_ST_BAD_STATE);
  attach(kLine, handler);
  EXPECT_EQ(raise(kLine), KSQ_ST_BAD_STATE);
  EXPECT_EQ(Methods::configure(&device, kLine, 0x201), KSQ_ST_BAD_STATE) << "stored all the same";
  EXPECT_EQ(raise(kLine), KSQ_ST_OK);
  enable(kLine, true);
  dispatch();
  EXPECT_EQ(handler.runs, 1);
  EXPECT_FALSE(irq_level);
}

TEST_F(InterruptControllerTest, RestoresItsMasksAfterLowPowerStates) {
  enable(kLine, true);
  enable(0x1'007F, true);
  ignore(_ksq_dev_control(&device, KSQ_DEV_IDLE, KSQ_POWER_SLEEP_UNREACHABLE));
  EXPECT_TRUE(model.is_masked(kLine) && model.is_masked(kGroup));
  ignore(_ksq_dev_control(&device, KSQ_DEV_RESET));
  ignore(_ksq_dev_control(&device, KSQ_DEV_WAKE, KSQ_POWER_SLEEP_UNREACHABLE));
  EXPECT_FALSE(model.is_masked(kLine) || model.is_masked(0x1'007F) || model.is_masked(kGroup));
  EXPECT_TRUE(model.is_masked(kOther));

  entered_state = KSQ_POWER_NAP;
  ignore(_ksq_dev_control(&device, KSQ_DEV_IDLE, KSQ_POWER_SLEEP));
  EXPECT_FALSE(model.is_masked(kLine)) << "interrupts end an idle period";
  entered_state = KSQ_POWER_SLEEP_UNREACHABLE;
}

TEST_F(InterruptControllerTest, EntersLowPowerDespiteAPendingMailboxInterrupt) {
  model.set_interrupt_line(kMailbox, true);
  EXPECT_EQ(_ksq_dev_control(&device, KSQ_DEV_IDLE, KSQ_POWER_SLEEP_UNREACHABLE), KSQ_ST_OK);
}

TEST_F(InterruptControllerTest, StopsTheImageIfAnFiqIsPending) {
  dispatch(InterruptController::kFiq);
  model.set_pending_fiqs(1);
  EXPECT_THROW(dispatch(InterruptController::kFiq), Stopped);
  native_interrupts_enabled = true;
}
}  // namespace
