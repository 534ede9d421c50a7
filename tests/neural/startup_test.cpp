// needs: images/neuralfw
#include <gtest/gtest.h>

#include "host/neural/machine.h"
#include "host/text.h"

namespace {
TEST(NeuralFirmware, ProvidesATableOfMessageChannelsToTheHost) {
  host::NeuralMachine machine;
  machine.session.boot();
  const struct {
    const char* name;
    u32 direction;
    u64 entries, first;  // number of entries, and offset of the first one from the start of the table
  } channels[] = {{"TERMINAL", 2, 768, 1792}, {"IO", 0, 8, 50944},       {"DEBUG", 0, 8, 51456},
                  {"BUF_H2T", 0, 64, 51968},  {"BUF_T2H", 1, 64, 56064}, {"SHAREDMALLOC", 1, 8, 60160},
                  {"IO_T2H", 1, 8, 60672}};
  const auto rows = machine.host.channels();
  ASSERT_EQ(rows.size(), std::size(channels));
  const u64 table = machine.host.channel_table();
  for (u32 i = 0; i < rows.size(); ++i) {
    SCOPED_TRACE(channels[i].name);
    EXPECT_STREQ(rows[i].name, channels[i].name);
    EXPECT_EQ(rows[i].direction, channels[i].direction);
    EXPECT_EQ(rows[i].identifier, i);
    EXPECT_EQ(rows[i].entry_count, channels[i].entries);
    EXPECT_EQ(rows[i].entries, table + channels[i].first);
  }
}

TEST(NeuralFirmware, AcceptsAnyNumberOfBootArguments) {
  for (const u32 arguments : {0, 64, 5000}) {
    SCOPED_TRACE(arguments);
    host::NeuralMachine machine;
    machine.host.arguments.assign(arguments, 0xFFFF'FFFF);
    machine.host.extra_heap_size = 0;
    machine.session.boot();
    machine.session.run_for(soc::kSecond);
  }
}

TEST(NeuralFirmware, ReadsABootRecordAtTheEndOfMemory) {
  host::NeuralMachine machine;
  machine.host.boot_record = 0x4000'0000 - 112;
  machine.host.arguments.clear();
  machine.session.boot();
}

TEST(NeuralFirmware, StopsOnABootRecordOutsideTheHostsMemory) {
  for (const u32 address : {0x4000u, 0x4F'FFFCu, 0x3FFF'FFF0u, 0x4000'0000u}) {
    SCOPED_TRACE(address);
    host::NeuralMachine machine;
    machine.platform.on_scratch = [&](u32 index, u32 value) {
      if (index != kScratchHandshake || value != kHandshakeValue) return;
      machine.platform.set_scratch(kScratchChannels, address);
      machine.platform.set_scratch(kScratchHandshake, ~kHandshakeValue);
    };
    machine.session.start();
    EXPECT_EQ(machine.session.run_until_stopped(), KSQ_STOP_ABORT);
  }
}

// The revision comes from the image's loader. If the loader provides no known revision, the firmware uses the host's
// boot argument.
TEST(NeuralFirmware, DeterminesTheChipRevision) {
  constexpr u32 kUnknown = 0xFFFF'FFFF;
  constexpr const char* kWarning =
      "WARNING!! Ignix chip minor rev %d is different to boot-args chip minor rev %d\n";
  const struct {
    u32 revision, arguments, argument;
    const char* name;
    int known, given;  // revisions in the warning; -1: no warning
  } cases[] = {{0x00, 49, 0x0300'0001, "A0", 0, 3},        {0x05, 49, 0x0300'0001, "B0", -1, -1},
               {0x05, 49, 0x0300'0000, "invalid", -1, -1}, {0x11, 32, 0, "B1", -1, -1},
               {0x11, 49, 0x0400'0001, "B1", -1, -1},      {0x20, 33, 0, "invalid", -1, -1},
               {kUnknown, 49, 0x0500'0001, "B2", -1, -1}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.revision);
    host::NeuralMachine machine;
    machine.session.image.patches().set('SOCR', each.revision);
    machine.host.arguments.assign(each.arguments, 0);
    if (each.arguments > 32) machine.host.arguments[32] = each.argument;
    machine.session.boot();
    machine.session.run_for(soc::kMillisecond);
    const std::string& texts = machine.host.texts;
    EXPECT_NE(texts.find(std::string("  Chip minor version: ") + each.name + '\n'), std::string::npos);
    const bool warns = each.known != each.given;
    EXPECT_EQ(texts.find("WARNING!!") != std::string::npos, warns);
    if (warns) {
      EXPECT_NE(texts.find(host::print(kWarning, each.known, each.given)), std::string::npos);
    }
  }
}
}  // namespace
