#include "hub/audio/assets/store.h"

#include <gtest/gtest.h>

#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "common/bytes.h"
#include "hub/framework/log.h"

static std::string last_line;  // last line of the log
void HMX_log_line(u32, const char*, u32, const char* format, ...) {
  char text[200];
  std::va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  last_line = text;
}
IoStatus HMX_failure(IoStatus status, const char*, u32) { return status; }

namespace {
std::vector<std::byte> waveform(u16 id, u16 size, u16 version = WaveformHeader::kVersion) {
  const WaveformHeader header{
      .descriptor = {'PCM ', version, id}, .rate = 48'000, .sample_bits = 16, .size = size};
  std::vector<std::byte> asset(sizeof header + size, std::byte{7});
  std::memcpy(asset.data(), &header, sizeof header);
  return asset;
}

struct AudioAssets : testing::Test {
  std::array<std::byte, 2048> memory{};
  std::array<AssetStore::Slot, 3> slots{};
  AssetStore store{read_waveform, slots, AssetMemory(memory, 128)};
};

TEST_F(AudioAssets, KeepTheirAddressIfTheNewContentFits) {
  EXPECT_EQ(store.load(waveform(1, 700)), IoStatus::ok);
  const std::byte* const place = store.resourceForId(1)->data.data();
  EXPECT_EQ(store.load(waveform(1, 300)), IoStatus::ok);
  EXPECT_EQ(store.resourceForId(1)->data.data(), place);
  EXPECT_EQ(store.resourceForId(1)->frame_count(), 150u);
  EXPECT_EQ(store.memory.usedBytes(), 700u);
  EXPECT_EQ(store.load(waveform(0, 10)), IoStatus::ok);
  EXPECT_EQ(store.memory.freeBytes(), 2048u - 700 - 128);
  EXPECT_EQ(store.load(waveform(1, 900)), IoStatus::ok) << "moves, and leaves a hole";
  EXPECT_EQ(store.load(waveform(2, 600)), IoStatus::ok);
  EXPECT_EQ(store.resourceForId(2)->data.data(), place);
  EXPECT_EQ(store.load(waveform(0, 1000)), IoStatus::no_memory);
  EXPECT_EQ(store.resourceForId(0)->frame_count(), 5u) << "what was there stays";
}

TEST_F(AudioAssets, AreEnlargedInPlaceIfNoOtherMemoryIsLargeEnough) {
  EXPECT_EQ(store.load(waveform(0, 1200)), IoStatus::ok);
  EXPECT_EQ(store.load(waveform(0, 2000)), IoStatus::ok);
  EXPECT_EQ(store.resourceForId(0)->frame_count(), 1000u);
  EXPECT_EQ(store.memory.usedBytes(), 2000u);
  EXPECT_EQ(store.load(waveform(0, 2050)), IoStatus::no_memory);
  EXPECT_EQ(store.resourceForId(0)->frame_count(), 1000u);
}

TEST_F(AudioAssets, AreNotReplacedByInvalidContent) {
  EXPECT_EQ(store.load(waveform(0, 100)), IoStatus::ok);
  auto cut_off = waveform(0, 100);
  cut_off.pop_back();
  EXPECT_EQ(store.load(cut_off), IoStatus::bad_argument);
  EXPECT_EQ(store.load(waveform(3, 100)), IoStatus::bad_argument);
  EXPECT_EQ(store.lockWriteAccess(0, true), IoStatus::ok);
  EXPECT_EQ(store.load(waveform(0, 20)), IoStatus::locked);
  EXPECT_TRUE(last_line.starts_with("cond \"!(targetAsset->isWriteAccessLocked())\" fail, load() ln "));
  EXPECT_TRUE(last_line.ends_with(", stat 0xe00002c4"));
  EXPECT_EQ(store.lockWriteAccess(0, false), IoStatus::ok);
  EXPECT_EQ(store.lockWriteAccess(0, false), IoStatus::no_mapping);
  EXPECT_EQ(store.load(waveform(0, 20, 1)), IoStatus::ok) << "an old one has no samples";
  EXPECT_EQ(store.resourceForId(0)->frame_count(), 50u);
}

TEST_F(AudioAssets, LogWhyTheyAreRefused) {
  AudioResource read;
  const auto empty = waveform(0, 0);
  EXPECT_EQ(read_waveform(std::span(empty).first(8), read), IoStatus::bad_argument);
  EXPECT_TRUE(last_line.starts_with("VelkoBEVAudioPCMResource::updateWithResource(inResourceDataSize=8, "));
  const FirmwareDataHeader without_data{.descriptor = {.type = 'FWdt', .version = 0, .id = 0}, .size = 0};
  EXPECT_EQ(read_firmware_data(bytes_of(without_data), read), IoStatus::bad_argument);
  EXPECT_EQ(last_line, "AssertMacros: (FWdtResource) bufferInWord != nullptr");
}

TEST(AssetMemory, UsesTheFirstBlockThatIsLargeEnough) {
  std::array<std::byte, 1024> bytes;
  AssetMemory memory(bytes, 128);
  const auto first = memory.allocate(100), second = memory.allocate(401), third = memory.allocate(200);
  EXPECT_EQ(first.size(), 128u);
  EXPECT_EQ(second.data(), bytes.data() + 128);
  EXPECT_EQ(second.size(), 404u);
  EXPECT_EQ(memory.release(first), IoStatus::ok);
  EXPECT_EQ(memory.release(first), IoStatus::not_permitted);
  EXPECT_EQ(memory.release(second), IoStatus::ok);
  EXPECT_EQ(memory.allocate(532).data(), bytes.data());
  EXPECT_TRUE(memory.allocate(300).empty());
  const auto fourth = memory.allocate(100);
  EXPECT_TRUE(memory.enlarge(third, 300).empty()) << "the next one begins behind it";
  EXPECT_EQ(memory.release(fourth), IoStatus::ok);
  const auto larger = memory.enlarge(third, 492);
  EXPECT_EQ(larger.data(), bytes.data() + 532);
  EXPECT_EQ(memory.usedBytes(), 1024u);
  EXPECT_EQ(memory.release(third), IoStatus::not_permitted);
  EXPECT_EQ(memory.release(larger), IoStatus::ok);
  EXPECT_EQ(memory.usedBytes(), 532u);
}
}  // namespace
