// needs: images/dispfw
// How the host's boot arguments and boot records affect the start of the display image, and what happens if the host
// restarts it.
#include <gtest/gtest.h>

#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"
#include "host/text.h"

namespace {
struct Memory {
  u64 total, free;
};

Memory memory_after_start(std::string_view boot_arguments, u32 added = 16 << 20) {
  host::DisplayMachine machine;
  host::Session& session = machine.session;
  session.image.patches().set('bArg', std::string("gxv_vistub=1 ").append(boot_arguments));
  session.image.patches().set('RHS1', added);
  session.boot();
  session.run_for(10 * soc::kMillisecond);  // until all services have started
  if (!session.refresh_reports()) throw std::runtime_error("no reports");
  const auto value = [&](const char* id) {
    return session.io_reports.channel(id).value().elements.at(0).value;
  };
  return {value("KQHPALL"), value("KQHPFREE")};
}

TEST(DisplayStart, ImageFileListsItsBootRecordsInTheExpectedOrder) {
  host::Image image("dispfw");
  std::string tags;
  for (const auto& [tag, value] : image.patches().all()) tags += host::unpack_characters(tag, 4);
  EXPECT_EQ(tags,
            "STKGbArgnameRHB1RHS1"
            "SLIDCSSSv8FqDSRLDSVSDSCLKQSZPTPBIGNTSNeoPTVBT1PsWvxBWvxSKrzBPTPSDSZSDSZLTUNSTUNZKQTOMcRACpAdWrAd"
            "IOBAIOSZ"
            "bevAbevSdspTdspIrolebrdIbrdRDCOCDTCVDTCCDCDADLFCFDSW"
            "SOC_SOCRSTG_");
}

TEST(DisplayStart, AllocatesTheRequestedTraceBuffers) {
  // Allowance for the headers of the heap's blocks. Their number varies, because stacks start at a page, and each gap
  // before a stack is a block, too.
  constexpr u64 kBlockHeaders = 512;
  const u64 usual = memory_after_start("").free;
  EXPECT_NEAR(usual - memory_after_start("pyx_pulvo_buffer_kb=64").free, (64 - 16) << 10, kBlockHeaders);
  EXPECT_GE(memory_after_start("-v pyx_pulvo_buffer_kb=0").free - usual, (16 << 10) - kBlockHeaders);
  constexpr u64 kEvents = 4000 * 32;
  EXPECT_GE(usual - memory_after_start("pyx_kdebug_mask=0x1").free, kEvents - kBlockHeaders);
}

TEST(DisplayStart, UsesTheMemoryThatTheHostProvides) {
  EXPECT_EQ(memory_after_start("").total, memory_after_start("", 8 << 20).total + (8 << 20));
}

// The registers around the core keep their content, so the answer to the previous run arrives at the new one. A late
// answer arrives after the new run has sent its first command.
TEST(DisplayStart, SucceedsWhileTheManagementControllerAnswersThePreviousRun) {
  const struct [[gnu::packed]] {
    BootRequestHeader header{kBootSetPower, sizeof(BootRequestHeader) + sizeof(BootPowerSetting)};
    BootPowerSetting power{true};
  } request;
  for (u32 i = 0; i < 8; ++i) {
    SCOPED_TRACE(i);
    const u32 count = 1 + i % 4;
    host::DisplayMachine machine;
    if (i >= 4) machine.controller.delay = 3 * soc::kMillisecond;
    machine.chip.core.busy_limit = 5 * soc::kMillisecond;
    host::DisplaySessions& sessions = machine.sessions(35);
    machine.session.boot();
    sessions.connect();
    machine.controller.commands.clear();
    sessions["disp0-service"].begin_command(kBootRequestPacketType, bytes_of(request), 1024);
    ASSERT_TRUE(machine.session.run_until([&] { return machine.controller.commands.size() == count; }));
    machine.session.boot();
    sessions.connect();
    EXPECT_EQ(machine.boot_loader.start_display(), IoStatus::ok);
    EXPECT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
  }
}

// Both runs have asked the controller for the address of its memory, so the address arrives twice.
TEST(DisplayStart, SucceedsAfterARestartBeforeTheManagementControllerAnswers) {
  host::DisplayMachine machine;
  machine.controller.delay = 3 * soc::kMillisecond;
  machine.session.start();
  ASSERT_TRUE(machine.session.run_until([&] { return machine.controller.commands.size() == 1; }));
  machine.session.boot();
  machine.sessions(35).connect();
  EXPECT_EQ(machine.boot_loader.start_display(), IoStatus::ok);
  EXPECT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
  EXPECT_EQ(machine.panel.protocol_errors, std::vector<std::string>());
}

// The previous run has already sent its request to open the link to the display driver.
TEST(DisplayStart, HostIgnoresUnreadMessagesOfThePreviousRun) {
  host::DisplayMachine machine;
  machine.session.boot();
  machine.session.mailbox.enable_reading(false);
  machine.session.run_for(soc::kMillisecond);
  machine.session.mailbox.enable_reading(true);
  machine.boot();
  machine.driver.connect();
  EXPECT_TRUE(machine.driver.wait(machine.driver.show({})).is_shown);
}

// In normal mode, the display's own controller shows the frames. It keeps running if only the image restarts.
TEST(DisplayStart, EntersNormalModeAgainAfterTheImageRestartsInIt) {
  constexpr u32 kNormalMode = static_cast<u32>(GXV::RuntimeProperty::enableNormalMode);
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  machine.chip.core.busy_limit = 100 * soc::kMillisecond;
  driver.registry.set_frame_timing();
  for (const u32 colour : {1, 2}) {
    driver.reset_connection();
    machine.session.boot();
    machine.sessions(35).connect();
    driver.connect();
    EXPECT_EQ(driver.link.call(host_calls::set_boolean, kNormalMode, true), CallStatus());
    EXPECT_TRUE(driver.wait(driver.show({}, colour)).is_shown);
    EXPECT_TRUE(machine.pipe.controller.is_in_normal_mode());
    driver.show({}, 3);  // the controller reports this frame while the image restarts
  }
}

// The controller changes its mode at the end of a frame. Here, only the image restarts before that.
TEST(DisplayStart, EntersNormalModeAfterARestartDuringAModeChange) {
  constexpr u32 kNormalMode = static_cast<u32>(GXV::RuntimeProperty::enableNormalMode);
  constexpr soc::Time kPeriod = soc::DisplayPipe::kFramePeriod;
  struct Restart {};
  for (const bool is_entering : {true, false}) {
    SCOPED_TRACE(is_entering);
    host::DisplayMachine machine;
    host::DisplayDriver& driver = machine.driver;
    const auto set_normal = [&](bool on) {
      return driver.link.call(host_calls::set_boolean, kNormalMode, on);
    };
    driver.registry.set_frame_timing();
    machine.boot();
    driver.connect();
    EXPECT_EQ(set_normal(!is_entering), CallStatus());
    EXPECT_TRUE(driver.wait(driver.show({}, 1)).is_shown);
    machine.session.run_for(2 * kPeriod - machine.chip.now() % kPeriod);  // until a frame begins
    machine.chip.core.schedule_after(2 * soc::kMillisecond, [] { throw Restart(); });
    EXPECT_THROW(set_normal(is_entering), Restart);
    driver.reset_connection();
    machine.session.boot();
    machine.sessions(35).connect();
    driver.connect();
    EXPECT_EQ(set_normal(true), CallStatus());
    EXPECT_TRUE(driver.wait(driver.show({}, 2)).is_shown);
    EXPECT_TRUE(machine.pipe.controller.is_in_normal_mode());
  }
}

// If only the image restarts, the last frame of its previous run can end when the new run has started the pipe. The
// frames have the indices 0 to 15, so frame 0 follows frame 15.
TEST(DisplayStart, ShowsItsFirstFrameAfterAnEarlierOneEnds) {
  constexpr u64 kCurrentFrameRegister = 0x46030;
  constexpr u32 kFrameDoneInterrupt = 1 << 10;
  host::DisplayMachine machine;
  machine.driver.registry.set_frame_timing();
  machine.pipe.set(kCurrentFrameRegister, 15 << 8);
  machine.session.boot();
  machine.pipe.raise(kFrameDoneInterrupt);
  machine.sessions(35).connect();
  machine.driver.connect();
  EXPECT_TRUE(machine.driver.wait(machine.driver.show({})).is_shown);
  EXPECT_FALSE(machine.session.syslog.has_line("is lost"));
}
}  // namespace
