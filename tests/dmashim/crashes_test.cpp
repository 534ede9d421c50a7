// needs: images/dmashimfw
// Contents of the crash log when the firmware has to stop.
#include <gtest/gtest.h>

#include "tests/dmashim/machine.h"

namespace {
struct Crashes : testing::Test {
  Crashes() {
    machine.board.shims[kAudioShim].connect(soc::Shim::transmit, 0, peripheral);
    stream.configure(kFifo);
    stream.enqueue(machine.allocate({{0, 5000}}).buffer);
    // The firmware refills the FIFO every 333 µs. This time ends between two refills, so that the position in the crash
    // log does not depend on the order of two interrupts.
    machine.session.run_for(5200 * soc::kMicrosecond);
  }

  // Returns the message of the crash log, followed by the text that the application adds.
  std::string crash(u32 stop_code) {
    EXPECT_EQ(machine.session.run_until_stopped(), stop_code);
    const auto& logs = machine.session.crash_logs.logs;
    return logs.empty() ? "no crash log" : logs.back().message + logs.back().application_text;
  }

  Machine machine;
  soc::Peripheral peripheral{.unit = 4, .rate = 48'000};
  host::ShimStream& stream = machine.driver.endpoint(kMca0);
};

void expect_parts(const std::string& text, std::initializer_list<std::string_view> parts) {
  std::size_t at = 0;
  for (const std::string_view part : parts) {
    const std::size_t found = text.find(part, at);
    ASSERT_NE(found, text.npos) << "missing, or not in its place:\n" << part << "in:\n" << text;
    at = found + part.size();
  }
}

TEST_F(Crashes, LogRequestedByTheHostListsActiveEndpoints) {
  host::CrashLogEndpoint& logs = machine.session.crash_logs;
  for (const std::string_view state : {"Active", "Paused"}) {
    const std::size_t count = logs.logs.size();
    logs.request();
    ASSERT_TRUE(machine.session.run_until([&] { return logs.logs.size() > count; }));
    const std::string text = logs.logs.back().message + logs.logs.back().application_text;
    expect_parts(text, {"---Active Endpoints---\n", "Endpoint State kState", state, "\nShim states:\n"});
    EXPECT_EQ(text.find("Shim states"), text.rfind("Shim states"));
    if (state == "Active") stream.pause();
  }
}

TEST_F(Crashes, TheLogOfATimeoutNamesTheChannel) {
  machine.board.shims[kAudioShim].raise_timeout_interrupt(soc::Shim::transmit, 0);
  expect_parts(
      crash(KSQ_STOP_ABORT),
      {"Shim MCA0_TX(3) Timeout!\n", "---Active Endpoints---\nEndpoint(40) : MCA0_TX\nEP Message Log\n",
       "T:0 O: 5 P: 0 D: 0x00000000\nT:0 O: 101 P: 0 D: 0x00000005\n"
       "T:1 O: 6 P: 0 D: 0x00000002\nT:1 O: 101 P: 0 D: 0x00000006\nEndpoint State kStateActive\n"
       "Pending Buffers: 0\nSegmenting Buffer\nEmpty\nSegmenting Buffers: 0\nRetiring Buffer\n\tSegmentLoc: "
       "0x",
       "\tCompleted: 0x00000000\n\tLength: 0x00001388\n\tCompTime: 0xffffffffffffffff\n\tTag: 1\n"
       "Completed Buffers: 0\nCompleted Pages: 0\n\n---Inactive Endpoints---\nEndpoint(0) : Control\n",
       "\nEndpoint(43) : MCA1_RX\n",
       "\n\nShim states:\nIndex 0: M2D\nSPI0_TX : Disabled\nCurrent Page:\nNone\n\n",
       "Index 3: M2D\nMCA0_TX : Enabled\nCurrent Page:\n\n\tStyle: 8201\n\tData VA: 0x",
       "\tLength: 0x00001000\n\tCompTime: 0x0000000000000000\n\tOwner: 0x", "\tOffset: 0x00000440\n\n"});
}

// The timeout affects no transfer. But its interrupt stays active until it is handled, so the firmware cannot ignore
// it.
TEST(Timeouts, StopTheFirmwareEvenIfTheChannelIsDisabled) {
  Machine machine{{{kAlwaysOnKrov, 1}}};
  auto& stream = machine.driver.endpoint(140);
  stream.configure(kFifo);
  stream.enqueue(machine.allocate({{0, 5000}}).buffer);
  stream.stop();
  machine.board.shims[4].raise_timeout_interrupt(soc::Shim::transmit, 0);
  ASSERT_EQ(machine.session.run_until_stopped(), KSQ_STOP_ABORT);
  EXPECT_EQ(machine.session.crash_logs.logs.back().message, "Shim BEV_KROV0_TX(0) Timeout!\n");
}

// Always-on shims keep their power, and so their status, while the host restarts the image.
TEST(Timeouts, DoNotStopTheFirmwareAgainAfterItsRestart) {
  Machine machine{{{kAlwaysOnKrov, 1}}};
  soc::Peripheral peripheral{.unit = 4, .rate = 48'000};
  machine.board.shims[4].connect(soc::Shim::transmit, 0, peripheral);
  const Memory memory = machine.allocate({{0, 1000}});
  machine.driver.endpoint(140).configure(kFifo);
  machine.driver.endpoint(140).enqueue(memory.buffer);
  machine.board.shims[4].raise_timeout_interrupt(soc::Shim::transmit, 0);
  ASSERT_EQ(machine.session.run_until_stopped(), KSQ_STOP_ABORT);

  machine.session.boot();
  host::ShimDriver driver(machine.session);
  driver.set_up(host::ShimDriver::create_configuration({{kAlwaysOnKrov, 1}}));
  auto& stream = driver.endpoint(140);
  stream.configure(kFifo);
  machine.board.shims[4].transfer_until_now();  // completes the record of the bytes sent before
  peripheral.transmitted.clear();
  stream.wait(stream.enqueue(memory.buffer));
  EXPECT_EQ(peripheral.transmitted, memory.content());
}

// The channels of all shims are numbered consecutively: a shim's numbers begin after those of the preceding shims. The
// host has told the firmware how many devices of each type there are, and which channel of its shim the first device of
// each type uses.
TEST(Timeouts, LogAChannelNumberThatIsUniqueAmongAllShims) {
  constexpr struct {
    DeviceCount spi, mca, dpa;
    const char* message;
  } cases[] = {
      {{1, 0}, {1, 0}, {1, 1}, "Shim BEV_KROV0_TX(3) Timeout!\n"},
      {{0, 2}, {1, 0}, {1, 1}, "Shim BEV_KROV0_TX(4) Timeout!\n"},
      // The SPI shim has the channels 0 to 2, so the next shim begins at 3. The MCA and DPA devices share this next
      // shim. Its last channel in use is the DPA device's channel 5, with the number 3 + 5 = 8. So the always-on shim
      // begins at 9.
      {{1, 2}, {1, 0}, {1, 5}, "Shim BEV_KROV0_TX(9) Timeout!\n"},
  };
  for (const auto& [spi, mca, dpa, message] : cases) {
    host::ShimMachine machine;
    machine.session.boot();
    auto shims = host::ShimDriver::create_configuration({{kAlwaysOnKrov, 1}});
    shims.devices[kSpi] = spi;
    shims.devices[kMca] = mca;
    shims.devices[kDpa] = dpa;
    machine.driver.set_up(shims);
    machine.driver.endpoint(140).configure(kFifo);
    const u64 address = machine.session.memory.allocate(5000).address;
    machine.driver.endpoint(140).enqueue({.ranges = {{address, 5000}}});
    machine.board.shims[4].raise_timeout_interrupt(soc::Shim::transmit, 0);
    ASSERT_EQ(machine.session.run_until_stopped(), KSQ_STOP_ABORT);
    EXPECT_EQ(machine.session.crash_logs.logs.back().message, message);
  }
}

TEST_F(Crashes, LogShowsInterruptMasksIfAChannelWasUnavailable) {
  machine.board.shims[kAudioShim].report_unavailable_channel(soc::Shim::receive, 1);
  const std::string masks =
      "MASK tx: 0x00000000 MASK rx: 0x00000000 RAW tx: 0x00000000 RAW rx: 0x00000010 "
      "MASKED tx: 0x00000000 MASKED rx: 0x00000010";
  expect_parts(crash(KSQ_STOP_ABORT), {"Shim DMA unavailable error: " + masks + '\n',
                                       masks + "Shim MCA1_RX(4) Unavailable\n---Active Endpoints---\n"});
}

TEST_F(Crashes, TheLogOfAFaultShowsTheHardwaresRegisters) {
  constexpr u64 kErrorRegisters = 0xFC004;
  for (u32 i = 0; i < 5; ++i) machine.board.shims[kUartShim].write(kErrorRegisters + 4 * i, 4, 0x12 + i);
  machine.board.power.set(0x10, 0xABCD);
  const host::Buffer list = machine.session.memory.allocate(8);
  list.at<u32>() = 0x10;
  list.at<u32>(4) = 0x20;
  machine.driver.set(kPowerRegistersPage, list, 8);
  machine.session.variable("fabric", sizeof(u64)).at<u64>() = 0;  // simulates devices that are not mapped
  machine.session.mailbox[kShimMailboxEndpoint].send(host_message(kMca0, 0, kStop).word);
  expect_parts(crash(KSQ_STOP_EXCEPTION),
               {"Shim machine check: AXI_Error_Status 0x00000012  AWADDR 0x00000013 AWID 0x00000014 "
                "ARADDR 0x00000015 ARID 0x00000016",
                "Device 4 not mapped, pbase=0x230400000\nDevice 5 not mapped, pbase=0x230300000\n"
                "PMGR_AON[0x10] = 0xabcd\nPMGR_AON[0x20] = 0x0\n---Active Endpoints---\n"});
}
}  // namespace
