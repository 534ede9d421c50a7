// Functions of the audio hardware's drivers that no node of the always-on image uses.
#include "tests/hub/audio/drivers.h"

#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/haptics.h"
#include "host/hub/machine.h"
#include "hub/audio/drivers/register_log.h"
#include "hub/audio/graph/state.h"
#include "hub/framework/firmware/image_format.h"

namespace {
using enum ComponentOperation;

struct AudioDrivers : testing::Test {
  struct Booted : host::HubMachine {
    Booted() : HubMachine("tests/hub/audio/drivers") {
      session.boot();
      driver.start();
    }
  };

  IoStatus use(u32 id, u32 type, ComponentOperation operation, std::span<const u32> configuration = {}) {
    const ComponentRequest request{id, type, operation};
    return drivers.command(kUseComponent, host::join(bytes_of(request), std::as_bytes(configuration))).status;
  }

  Booted machine;
  host::HubService& drivers = machine.driver.service("pressure");
};

std::vector<u32> make_block_id(u32 first, u32 count, u32 tenth = 0) {
  std::vector<u32> names;
  for (u32 i = 0; i < count; ++i) names.push_back(i < 10 ? first + i : tenth + i - 10);
  return names;
}
std::vector<u32> in_pairs(u32 first, u32 count) {
  std::vector<u32> names;
  for (u32 i = 0; i < count; ++i) names.push_back(first + (i / 2 << 8) + i % 2);
  return names;
}

TEST_F(AudioDrivers, AreFoundByName) {
  const std::pair<u32, std::vector<u32>> kinds[] = {
      {'gpio', {'gpio'}},
      {'srch', {'p0rx'}},
      {'stch', {'detO'}},
      {'shim', {'aush'}},
      {'lcom', {'hlcp'}},
      {'lecp', {'hpdt', 'hpcp', 'hddt', 'dtdp'}},
      {'osc ', {'xi0 ', 'pllf', 'plla'}},
      {'clk ', {'mck0', 'mck1', 'krov', 'ashm', 'sns2', 'ref0', 'ref1'}},
      {'pmgr', {'afab', 'adma', 'ashm', 'krov', 'mca0', 'mca1', 'ref0', 'ref1', 'lpd\0'}},
      {'ckg ', make_block_id('ckg0', 2)},
      {'syn ', make_block_id('syn0', 2)},
      {'rser', in_pairs('mc0a', 4)},
      {'tser', in_pairs('mc0a', 4)},
      {'rser', in_pairs('lc0a', 12)},
      {'tser', in_pairs('lc0a', 12)},
      {'rfif', in_pairs('fi0a', 4)},
      {'tfif', in_pairs('fi0a', 4)},
      {'idat', make_block_id('idt0', 2)},
      {'isyn', make_block_id('isc0', 2)},
      {'imck', make_block_id('imk0', 2)},
      {'krov', {'krov'}},
      {'lpdm', make_block_id('tpc0', 2)},
      {'lpdm', make_block_id('rpc0', 6)},
      {'lmca', make_block_id('tmc0', 12, 'tm10')},
      {'lmca', make_block_id('rmc0', 12, 'rm10')},
      {'letf', make_block_id('ltf0', 12, 'lt10')},
      {'lerf', make_block_id('lrf0', 12, 'lr10')},
      {'ldmc', make_block_id('dct0', 12, 'dt10')},
      {'ldmc', make_block_id('dcr0', 12, 'dr10')},
      {'pdiv', make_block_id('pre0', 2)},
      {'cdiv', {'dvn0', 'dvm0', 'dvn1', 'dvm1'}},
      {'cfin', {'lpdc', 'in0 ', 'in1 ', 'opo0', 'appd'}},
      {'pdmc', {'pdmc'}},
      {'deci', {'dec0'}},
      {'pclk', {'pclk'}},
  };
  for (const auto& [type, names] : kinds)
    for (const u32 name : names)
      EXPECT_EQ(use(name, type, find), IoStatus::ok)
          << FourCharacterText(name).text << ' ' << FourCharacterText(type).text;
  EXPECT_EQ(use('dec1', 'deci', find), IoStatus::not_found);
}

TEST_F(AudioDrivers, TheCrashLogShowsTheLastClockChanges) {
  constexpr u64 kClock = chip::kAlwaysOnPowerManagerAddress + 0x3500C;
  constexpr u32 kOn = 1u << 31, kPending = 1 << 30;
  ASSERT_EQ(use('mck1', 'clk ', enable), IoStatus::ok);
  machine.session.crash_logs.request();
  machine.session.run_for(10 * soc::kMillisecond);
  ASSERT_FALSE(machine.session.crash_logs.logs.empty());
  const auto& sections = machine.session.crash_logs.logs.back().other_sections;
  const auto log = std::ranges::find(sections, u32{'AReg'}, &host::CrashLog::Section::tag);
  ASSERT_NE(log, sections.end());
  ASSERT_EQ(log->data.size(), 20 * sizeof(RegisterLogEntry));
  Reader last(std::span(log->data).last(2 * sizeof(RegisterLogEntry)));
  const auto write = last.read<RegisterLogEntry>(), poll = last.read<RegisterLogEntry>();
  EXPECT_EQ(write.kind, RegisterLogEntry::write);
  EXPECT_EQ(u64{write.address}, kClock);
  EXPECT_EQ(write.values[0], kOn);
  EXPECT_EQ(poll.kind, RegisterLogEntry::poll);
  EXPECT_EQ(poll.values[0], kPending);
  EXPECT_EQ(poll.values[2], kOn);
  EXPECT_GE(u64{poll.time}, u64{write.time});
}

TEST_F(AudioDrivers, SerialPortSendsAndReceivesSamples) {
  constexpr u32 kRate = 48'000, kPort = 1;
  soc::SerialPorts& ports = machine.board.serial_ports;
  ports.input = [](u32, u64 number) { return static_cast<u32>(number & 0xFFFF); };
  ASSERT_EQ(drivers.command(kUseStream, bytes_of(u32{1})).status, IoStatus::ok);
  EXPECT_EQ(ports.frame_rate(kPort), kRate);
  EXPECT_TRUE(ports.is_connected_to_pins(kPort));

  const std::vector<u32> samples{0x12'3456, 0xFE'DCBA, 0x00'0001, 0x80'0000, 0x7F'FFFF, 0x55'5555};
  ASSERT_EQ(drivers.command(kSendSamples, std::as_bytes(std::span(samples))).status, IoStatus::ok);
  machine.session.run_for(soc::kMillisecond);
  const host::HubAnswer heard = drivers.command(kReceiveSamples, bytes_of(u32{40}));
  EXPECT_EQ(ports.sent[kPort], samples);
  EXPECT_TRUE(ports.sent[0].empty());
  Reader words(heard.data);
  for (u32 i = 0; i < 40; ++i) ASSERT_EQ(words.read<u32>(), i);

  ASSERT_EQ(drivers.command(kUseStream, bytes_of(u32{0})).status, IoStatus::ok);
  EXPECT_EQ(ports.frame_rate(kPort), 0u);
  for (const u64 domain : {0x88010, 0x880A0, 0x880A8, 0x880B0})
    EXPECT_EQ(machine.chip.power_manager.get(domain) & 0xF, 0u);
}

struct AudioProcessor : AudioDrivers {
  AudioProcessor() {
    EXPECT_EQ(machine.controller.connect(), IoStatus::ok);
    machine.session.run_for(20 * soc::kMillisecond);
  }

  IoStatus start(const host::HubMessageData& firmware) {
    EXPECT_EQ(haptics.load_firmware(firmware), IoStatus::ok);
    return audio.power('aph ', 'pw1 ');
  }
  u32 read(u64 address) {
    struct [[gnu::packed]] {
      RegisterAccess access{.node = 'krov', .address_size = 8};
      u64 address;
      u32 size = 4;
    } const request{.address = address};
    return Reader(audio.command(NodeCommand::access_register, {}, bytes_of(request)).data).read<u32>();
  }

  host::HubHaptics haptics{machine.driver};
  host::HubAudio audio{machine.driver};
};

using Segment = std::vector<u32>;
host::HubMessageData firmware(const std::vector<Segment>& segments) {
  constexpr u32 kMemory = 0x1'0000;
  host::HubMessageData image, table;
  for (const Segment& segment : segments) {
    const u32 offset = static_cast<u32>(image.size()), size = static_cast<u32>(sizeof(u32) * segment.size());
    const FirmwareTableEntry entry{.address = kMemory + offset, .offset = offset, .file_size = size};
    table = host::join(table, bytes_of(entry));
    image = host::join(image, std::as_bytes(std::span(segment)));
  }
  const FirmwareTrailer trailer{.tag = FirmwareTrailer::kTag,
                                .version = FirmwareTrailer::kVersion,
                                .table = static_cast<u32>(image.size()),
                                .segments = static_cast<u32>(segments.size())};
  return host::join(image, table, bytes_of(trailer));
}

// The first and the last segment of the firmware contain pairs of register and value. An invalid register ends the
// segment.
TEST_F(AudioProcessor, AppliesRegisterWritesContainedInTheFirmwareFile) {
  const Segment before{0x8'0400, 1, 0x100'0000, 2, 0x8'0404, 3}, memory{0x1111'1111}, after{0x8'0408, 4};
  ASSERT_EQ(start(firmware({before, memory, after})), IoStatus::ok);
  EXPECT_EQ(read(0x8'0400), 1u);
  EXPECT_EQ(read(0x8'0404), 0u);
  EXPECT_EQ(read(0x8'0408), 4u);
  EXPECT_EQ(read(0x1'0000 + sizeof(u32) * before.size()), memory[0]);
  ASSERT_EQ(audio.power('aph ', 'idle'), IoStatus::ok);

  constexpr u32 kMaxRecords = 9720 / sizeof(u32);
  const Segment most(kMaxRecords / 2, 0x8'0400);
  EXPECT_EQ(start(firmware(std::vector(19, after))), IoStatus::invalid_image);
  EXPECT_EQ(start(firmware({most, memory, Segment(most.size() + 1)})), IoStatus::invalid_image);
  EXPECT_EQ(start(firmware({most, memory, most})), IoStatus::ok);
}

// The interrupts are enabled only while the audio processor has its firmware.
TEST_F(AudioProcessor, AcknowledgesInterruptsOfTheMicrophoneInterface) {
  constexpr u32 kRanDry = 1 << 1, kSender = 6;  // senders are numbered after the receivers
  const u32 frames[] = {15, 2, ~0u, 0, 0, 0};
  soc::AudioProcessor& processor = machine.board.audio_processor;
  ASSERT_EQ(start(host::audio_processor_firmware()), IoStatus::ok);

  EXPECT_EQ(use('tpc0', 'lpdm', set_up, frames), IoStatus::not_running) << "it has no power";
  ASSERT_EQ(use('tpc0', 'lpdm', power_on), IoStatus::ok);
  EXPECT_EQ(use('tpc0', 'lpdm', enable), IoStatus::unsupported);
  ASSERT_EQ(use('tpc0', 'lpdm', set_up, frames), IoStatus::ok);
  ASSERT_EQ(use('tpc0', 'lpdm', enable), IoStatus::ok);
  processor.raise(soc::AudioProcessor::Source::pdm, kSender, kRanDry);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(processor.events(soc::AudioProcessor::Source::pdm, kSender), 0u);

  ASSERT_EQ(use('tpc0', 'lpdm', disable), IoStatus::ok);
  processor.raise(soc::AudioProcessor::Source::pdm, kSender, kRanDry);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(processor.events(soc::AudioProcessor::Source::pdm, kSender), kRanDry);
  ASSERT_EQ(use('tpc0', 'lpdm', clear), IoStatus::ok);
  ASSERT_EQ(use('tpc0', 'lpdm', power_off), IoStatus::ok);
  EXPECT_EQ(audio.power('aph ', 'idle'), IoStatus::ok);
}
}  // namespace
