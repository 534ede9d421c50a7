#include "hub/framework/firmware/device.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "common/bytes.h"
#include "kernel/drivers/power/dev_pmgr.h"
#include "kernel/memory/vm.h"

// Replacements for the kernel: physical memory is the test's own memory.
u64 _ksq_vm_map_device_memory(u64 physical, u64) { return physical; }
u32 _ksq_vm_unmap_memory(u64, u64) { return 0; }
KSQ_status _ksq_pmgr_set_target_state(u32, u32) { return KSQ_ST_OK; }
PowerManager KSQ_dev_pmgr({}, nullptr);
KSQ_status PowerManager::reset(u32, u64, bool) { return KSQ_ST_OK; }
const KSQ_dev_method kPowerManagerMethods[33]{};

namespace {
using Image = std::vector<std::byte>;

template <typename T>
void put(Image& image, u64 at, const T& value) {
  if (image.size() < at + sizeof value) image.resize(at + sizeof value);
  std::memcpy(&image[at], &value, sizeof value);
}

struct Source final : KSQFirmwareSource {
  explicit Source(const Image& image) : memory(image) {}
  KSQ_status read(const KSQFirmwareSegment& segment) override { return memory.read(segment); }
  u64 size() const override { return memory.size(); }
  KSQ_status open() override {
    ++opened;
    return KSQ_ST_OK;
  }
  void close() override { --opened; }

  KSQMemorySource memory;
  int opened = 0;
};

struct Device final : KSQFirmwareDevice {
  using KSQFirmwareDevice::KSQFirmwareDevice;
  KSQ_status identify(u64& out) override {
    out = 0x1234;
    return status;
  }
  KSQ_status processRecords(std::span<std::byte> area, u64) override {
    records = area.size();
    return KSQ_ST_OK;
  }

  KSQ_status status = KSQ_ST_OK;
  u64 records = 0;
};

struct CoprocessorFirmware : testing::Test {
  static constexpr u64 kFirst = 0x1000, kSecond = 0x8'0000, kSize = 0x800;
  static constexpr u32 kIdentity = 0xC0, kName = 0x10, kRecords = 0x180;

  static FirmwareTableEntry segment(u64 address, u32 offset, u32 file_size, u32 memory_size = 0) {
    return {.address = address,
            .offset = offset,
            .file_size = file_size,
            .memory_size = memory_size,
            .flags = 0,
            .attribute = 0};
  }
  // The first segment contains the identification; the content of the second segment does not matter.
  static Image make(std::vector<FirmwareTableEntry> table, u32 version = FirmwareTrailer::kVersion) {
    Image image(0x400, std::byte{0xEE});
    put(image, kName, std::array<char, 4>{"dsp"});
    put(image, kIdentity,
        FirmwareIdentity{.tag = FirmwareIdentity::kTag,
                         .version = FirmwareIdentity::kVersion,
                         .name = kName,
                         .second_firmware_name = 0,
                         .uuid = {7},
                         .records = kRecords,
                         .records_size = 24,
                         .unused = {},
                         .identifier = 0});
    put(image, kRecords, FirmwareRecord{firmware_tag("ABCD"), 4});
    put(image, kRecords + 12, FirmwareRecord{FirmwareRecord::kLoaderTag, 1});
    const u32 place = static_cast<u32>(image.size());
    for (const auto& entry : table) put(image, image.size(), entry);
    put(image, image.size(),
        FirmwareTrailer{FirmwareTrailer::kTag, version, place, static_cast<u32>(table.size()), {}});
    return image;
  }
  KSQ_status load(const Image& image) {
    Source source(image);
    const KSQ_status status = device.load(source);
    EXPECT_EQ(source.opened, 0);
    std::byte* out;
    EXPECT_EQ(mapper.translateAddress(kFirst, &out), KSQ_ST_NOT_READY) << "segments are left behind";
    return status;
  }

  alignas(8) std::byte memory[2][kSize] = {};
  KSQMemoryWindow windows[3] = {{kFirst, kSize, reinterpret_cast<u64>(memory[0])},
                                {kSecond, kSize, reinterpret_cast<u64>(memory[1])},
                                {0, 0x100, reinterpret_cast<u64>(memory[1])}};
  KSQSegmentMapper mapper{windows};
  Device device{mapper, KSQFirmwareDevice::PowerDomains{1, 2}};
};

TEST_F(CoprocessorFirmware, SegmentsAreCopiedToTheCoprocessorsMemory) {
  ASSERT_EQ(load(make({segment(kFirst, 0, 0x200), segment(kSecond + 8, 0x200, 7, 0x100)})), KSQ_ST_OK);
  EXPECT_STREQ(device.name(), "dsp");
  EXPECT_STREQ(device.second_firmware_name(), "?");
  EXPECT_EQ(device.uuid()[0], 7);
  EXPECT_EQ(device.records, 24u);
  FirmwareIdentity identity;
  std::memcpy(&identity, memory[0] + kIdentity, sizeof identity);
  EXPECT_EQ(identity.identifier, 0x1234u);
  EXPECT_EQ(memory[0][kRecords + 20], std::byte{}) << "the loader's flag";
  EXPECT_EQ(memory[1][8 + 3], std::byte{0xEE});
  EXPECT_EQ(memory[1][8 + 4], std::byte{}) << "only whole words";
}

TEST_F(CoprocessorFirmware, WithoutATrailerIsCopiedAsAWhole) {
  const Image image(0x80, std::byte{0x11});
  ASSERT_EQ(load(image), KSQ_ST_OK);
  EXPECT_EQ(std::memcmp(memory[1], image.data(), image.size()), 0);
  EXPECT_STREQ(device.name(), "?");
}

TEST_F(CoprocessorFirmware, IsRefusedIfItIsInvalid) {
  const struct {
    const char* what;
    Image image;
    KSQ_status status;
  } cases[] = {
      {"another version", make({segment(kFirst, 0, 0x200)}, 2), KSQ_ST_UNKNOWN_STATE},
      {"beyond a window", make({segment(kFirst + 0x700, 0, 0x200)}), KSQ_ST_NOT_FOUND},
      {"around the end of all addresses", make({segment(~u64{0} - 0x10, 0, 0x200)}), KSQ_ST_NOT_FOUND},
      {"more than there is room for", make({segment(kFirst, 0, 0x200, 0x100)}), KSQ_ST_UNKNOWN_STATE},
      {"beyond the image", make({segment(kFirst, 0x300, 0x400)}), KSQ_ST_INVALID},
  };
  for (const auto& [what, image, status] : cases) EXPECT_EQ(load(image), status) << what;
  Image many = make({});
  put(many, many.size() - sizeof(FirmwareTrailer) + 12, ~u32{0});
  EXPECT_EQ(load(many), KSQ_ST_UNKNOWN_STATE);
  device.status = KSQ_ST_BUSY;
  EXPECT_EQ(load(make({segment(kFirst, 0, 0x200)})), KSQ_ST_BUSY);
}
}  // namespace
