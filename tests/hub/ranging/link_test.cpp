// needs: images/hubfw
// The link to the ranging radio: loading its firmware, and exchanging packets.
#include <gtest/gtest.h>

#include <algorithm>

#include "common/link/iop_ringbuffer.h"
#include "common/reader.h"
#include "host/hub/ranging_firmware.h"
#include "hub/ranging/link/transport.h"

namespace {
struct Booted : host::HubMachine {
  Booted() { session.boot(); }
};

struct RangingLink : testing::Test {
  void run(u64 milliseconds) { session.run_for(milliseconds * soc::kMillisecond); }
  std::vector<u32> states() {
    std::vector<u32> states;
    for (const auto& report : transport.reports)
      if (report.type == kRadioState) states.push_back(Reader(report.data).read<u32>());
    return states;
  }
  u32 count(RadioReport type) const {
    return static_cast<u32>(std::ranges::count(transport.reports, u16{type}, &host::HubReport::type));
  }

  void start_radio(u32 unit_size = 1024) {
    radio.power_on();
    run(1);
    ASSERT_EQ(firmware.load(unit_size), IoStatus::ok);
    run(500);
    ASSERT_EQ(states().back(), u32{kRadioRunning});
  }
  IoStatus send_hello() { return send_message(kRadioHello, 8); }
  IoStatus send_message(RadioMessageId command, u8 length) {
    RadioTransportRequest request{.route = kToHost, .length = length};
    const u32 header = radio_message(kRadioCommand, command);
    std::memcpy(request.message, &header, sizeof header);
    return transport.command(kSendToRadio, bytes_of(request).first(request.size())).status;
  }

  Booted machine;
  host::Session& session = machine.session;
  soc::RangingRadio& radio = machine.board.ranging_radio;
  host::HubService& transport = machine.driver.service("rhune");
  host::RangingFirmware firmware{machine};
};

TEST_F(RangingLink, LoadsTheRadiosFirmware) {
  EXPECT_EQ(firmware.load(), IoStatus::unsupported) << "the radio has not asked for it";
  EXPECT_EQ(transport.command(kLoadRadioFirmware, bytes_of(RadioFirmware{})).status, IoStatus::unsupported)
      << "nor for an empty one";
  start_radio();
  EXPECT_EQ(states(), (std::vector<u32>{kRadioNeedsFirmware, kRadioLoading, kRadioRunning}));
  const auto has_all = [this] {
    return std::ranges::equal(radio.firmware, firmware.segments, [](auto& received, auto& segment) {
      return std::ranges::equal(std::as_bytes(std::span(received)), segment.bytes);
    });
  };
  EXPECT_TRUE(has_all());
  constexpr u32 kWholeSegments = ~0u;
  for (const u32 unit_size : {4u, kWholeSegments}) {
    radio.reset();
    run(1);
    start_radio(unit_size);
    EXPECT_TRUE(has_all()) << unit_size;
  }
}

TEST_F(RangingLink, EachUnitOfTheFirmwareIsATransferOfItsOwn) {
  constexpr u32 kBus = 1, kFirmwareChannel = 3, kUnitSize = 1024;
  start_radio(kUnitSize);
  u64 units = 0;
  for (const host::Buffer& segment : firmware.segments) units += segment.bytes.size() / kUnitSize;
  EXPECT_EQ(machine.board.sequencers[kBus].statistics[kFirmwareChannel].runs, units);
}

TEST_F(RangingLink, SendsOneCommandAfterAnother) {
  EXPECT_EQ(send_hello(), IoStatus::not_ready);
  start_radio();
  for (int i = 0; i < 3; ++i) EXPECT_EQ(send_hello(), IoStatus::ok);
  run(10);
  EXPECT_EQ(count(kRadioAnswer), 3u);
  EXPECT_EQ(count(kRadioError), 0u);
  radio.is_silent = true;
  for (int i = 0; i < 3; ++i) EXPECT_EQ(send_hello(), IoStatus::ok);
  EXPECT_EQ(send_hello(), IoStatus::no_space);
  run(1600);
  radio.is_silent = false;
  EXPECT_EQ(send_hello(), IoStatus::ok) << "nobody waits for a silent radio for ever";
  run(10);
  EXPECT_EQ(count(kRadioAnswer), 4u);
}

// The host can send any bytes as a command to the radio.
TEST_F(RangingLink, TheRadioRefusesTooShortCommands) {
  start_radio();
  for (const auto& [command, length] :
       {std::pair{kEnableFiraRanging, 8}, {kDisableRanging, 6}, {kRadioSleep, 4}}) {
    transport.reports.clear();
    EXPECT_EQ(send_message(command, static_cast<u8>(length)), IoStatus::ok);
    run(10);
    ASSERT_EQ(count(kRadioAnswer), 1u) << command;
    const auto answer = Reader(transport.reports[0].data).read<std::array<u8, 8>>();
    EXPECT_EQ(answer[6], 5) << command;
    EXPECT_EQ(radio.session_count(), 0u);
  }
}

TEST_F(RangingLink, DamagedPacketsAreReportedAndSkipped) {
  start_radio();
  radio.damages = 3;
  for (int i = 0; i < 3; ++i) EXPECT_EQ(send_hello(), IoStatus::ok);
  run(1600);
  EXPECT_EQ(count(kRadioError), 3u);
  EXPECT_EQ(count(kRadioPacketCopy), 3u) << "they come whole, whatever else the host monitors";
  EXPECT_EQ(send_hello(), IoStatus::ok);
  run(10);
  EXPECT_EQ(count(kRadioAnswer), 1u);
  EXPECT_EQ(count(kRadioError), 4u) << "the gap";
}

TEST_F(RangingLink, LogsWhichCheckOfAPacketFailed) {
  using Packet = KessaOSPacket;
  struct Case {
    void (*damage)(Packet& packet);
    const char* status;
    bool has_valid_checksum = true;
  };
  run(31'000);  // this test reads the log, which the hub only sends after 30 s
  start_radio();
  for (const Case& c : {Case{[](Packet& packet) { packet.magic = 0; }, "e00002c6"},
                        {[](Packet& packet) { packet.length = 129; }, "e00002db", false},
                        {[](Packet&) {}, "e00002ca", false},
                        {[](Packet& packet) { packet.length = 15; }, "e00002e7"},
                        {[](Packet& packet) { packet.type = RadioPacketType::command; }, "e00002c7"},
                        {[](Packet& packet) { packet.is_response ^= 1; }, "e00002c9"}}) {
    radio.damages = 1;
    radio.damage = [&](Packet& packet) {
      c.damage(packet);
      packet.check = c.has_valid_checksum ? packet.checksum() : static_cast<u16>(packet.check + 1);
    };
    radio.write_log("text");
    run(20);
    machine.log.request_new_lines();
    run(1);
    EXPECT_TRUE(machine.log.has_line(std::string("AssertMacros:   error: ") + c.status)) << c.status;
  }
}

// The hub's run loop is busy while the seven damaged packets arrive, so that the hub handles them together afterwards.
TEST_F(RangingLink, SevenDamagedPacketsInARowEndTheConnection) {
  const auto keep_busy = [this](u32 period, u32 duration) {  // both in microseconds
    constexpr u32 kStartCpuLoad = 41;
    const struct {
      u32 period, duration, masked = 0;
      char service[8] = "rhune";
    } load{period, duration};
    EXPECT_EQ(machine.driver.service("HMXApp").command(kStartCpuLoad, bytes_of(load)).status, IoStatus::ok);
  };
  run(31'000);  // this test reads the log, which the hub only sends after 30 s
  start_radio();
  transport.reports.clear();
  keep_busy(10'000, 8'000);
  run(13);
  radio.damages = 7;
  for (u32 i = 0; i < 7; ++i) radio.write_log("text");
  run(20);
  keep_busy(0, 0);
  radio.write_log("text");
  run(20);
  EXPECT_EQ(count(kRadioError), 7u) << "a gap would be the next error";
  EXPECT_EQ(states(), std::vector<u32>{kRadioNeedsFirmware});
  machine.log.request_new_lines();
  run(1);
  EXPECT_TRUE(machine.log.has_line("rhune catastrophic error detected (loop err 7)"));
  radio.reset();
  run(1);
  start_radio();
  EXPECT_EQ(send_hello(), IoStatus::ok);
  run(10);
  EXPECT_EQ(count(kRadioAnswer), 1u);
}

TEST_F(RangingLink, ARestartedRadioIsLoadedAgain) {
  start_radio();
  for (int i = 0; i < 3; ++i) {
    transport.reports.clear();
    radio.reset();
    run(1);
    start_radio();
    EXPECT_EQ(send_hello(), IoStatus::ok);
    run(10);
    EXPECT_EQ(count(kRadioAnswer), 1u);
  }
}

TEST_F(RangingLink, TheRadioCanRestartAtAnyMomentOfItsStart) {
  const auto restart_after = [this](u64 microseconds) {
    session.run_for(microseconds * soc::kMicrosecond);
    radio.reset();
    run(6);
  };
  radio.power_on();
  run(1);
  for (u64 moment = 0; moment < 50'000; moment += 700) {
    ASSERT_EQ(firmware.load(), IoStatus::ok) << moment;
    restart_after(moment);
  }
  // About 0.7 ms after the radio has received a segment, the hub reads the status twice and sends the next command.
  const auto has_first_segment = [this] {
    return radio.firmware[0].size() == firmware.segments[0].bytes.size();
  };
  for (u64 moment = 650; moment < 750; moment += 4) {
    ASSERT_EQ(firmware.load(), IoStatus::ok) << moment;
    ASSERT_TRUE(session.run_until(has_first_segment));
    restart_after(moment);
  }
  start_radio();
}

// The hub collects the radio's log and writes it into the host's memory in large records. When the memory is full, the
// oldest unread record is dropped.
TEST_F(RangingLink, TheRadiosLogIsStoredInTheHostsMemory) {
  constexpr iop_ringbuffer_callbacks kCallbacks{
      .invalidate = [](void*, u32, u32) {},
      .clean = [](void*, u32, u32) {},
      .abort = [](void*, const char*, u32 line) { ADD_FAILURE() << "the ring is broken: " << line; }};
  constexpr u32 kSize = 16'384;  // room for five records
  const host::Buffer memory = session.memory.allocate(kSize);
  iop_ringbuffer ring;
  const auto open = [&](bool is_new) {
    iop_ringbuffer_init(&ring, nullptr, memory.bytes.data(), kSize, &kCallbacks, is_new);
  };
  const auto write = [&](std::string_view records) {
    for (const char letter : records) {
      for (u32 i = 0; i < 32; ++i) radio.write_log(std::string(96, letter));
      run(20);
    }
  };
  const auto read = [&](u32 most) {
    open(false);
    std::string letters;
    for (RingRecord record; letters.size() < most && iop_ringbuffer_read(&ring, &record);
         iop_ringbuffer_release(&ring))
      letters += static_cast<char>(record.payload[0]);
    return letters;
  };
  start_radio();
  open(true);
  EXPECT_EQ(transport.command(kSetRadioLogMemory, bytes_of(RadioLogMemory{memory.address, kSize})).status,
            IoStatus::ok);
  write("abcde");
  EXPECT_EQ(read(2), "ab");
  write("fg");
  EXPECT_EQ(read(kSize), "defg");
}

TEST_F(RangingLink, ReadsTheClocksOfHubAndRadioSimultaneously) {
  start_radio();
  EXPECT_EQ(transport.command(kSynchroniseRadio).status, IoStatus::ok);
  EXPECT_EQ(transport.command(kSynchroniseRadio).status, IoStatus::busy);
  run(20);
  const auto found = std::ranges::find(transport.reports, u16{kRadioTimeSync}, &host::HubReport::type);
  ASSERT_NE(found, transport.reports.end());
  const auto pair = Reader(found->data).read<RadioTimeSync>();
  EXPECT_NEAR(static_cast<double>(pair.radio - 1'000'000) / 38.4, static_cast<double>(pair.hub), 2);
  EXPECT_EQ(Reader(transport.get(kLastTimeSync).data).read<RadioTimeSync>().hub, pair.hub);
}
}  // namespace
