// needs: host/image/patch_records.cpp
#include "host/image/patch_records.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "kernel/image/patch.h"

namespace {
struct [[gnu::packed]] Section {
  Patch<u64> slide{.tag = 'SLID', .value = 0x1000};
  Patch<u8> flag{.tag = 'DSRL'};
  Patch<char[8]> name{.tag = 'name'};
};

struct PatchRecords : testing::Test {
  Section section;
  host::PatchRecords records{std::as_writable_bytes(std::span(&section, 1))};
};

TEST_F(PatchRecords, SetsValuesThatTheFirmwareReads) {
  EXPECT_EQ(records.number('SLID'), 0x1000u);
  records.set('SLID', 0x1'0000'0000);
  records.set('DSRL', 0xFF);
  records.set('name', "display");
  EXPECT_EQ(section.slide.read(), 0x1'0000'0000u);
  EXPECT_EQ(section.flag.read<u32>(), 0xFFu);
  EXPECT_STREQ(section.name.value, "display");

  records.set('name', "hub");
  EXPECT_STREQ(section.name.value + 4, "") << "nothing of the longer text may stay";
  EXPECT_EQ(records.text('name'), "hub");
}

TEST_F(PatchRecords, RejectsValuesThatDoNotFit) {
  EXPECT_THROW(records.set('DSRL', 0x100), std::runtime_error);
  EXPECT_THROW(records.set('name', "123456789"), std::runtime_error);
  EXPECT_THROW(records.set('none', 1), std::runtime_error);
  EXPECT_EQ(section.flag.value, 0);
}

TEST_F(PatchRecords, RejectsRecordsThatExtendBeyondTheirOwnSection) {
  section.name.length = 9;
  EXPECT_THROW(host::PatchRecords{std::as_writable_bytes(std::span(&section, 1))}, std::runtime_error);
}
}  // namespace
