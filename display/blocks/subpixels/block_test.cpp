#include "display/blocks/subpixels/block.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "display/burnin/processor/map_decoder.h"
#include "display/native/io_memory.h"
#include "display/native/pipe.h"
#include "display/platform/gxv_boot_args.h"
#include "host/display/subpixel_data.h"
#include "kernel/host/kdebug.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"

const KdebugEvent* _ksq_kdebug_record(u32, u32, u64, u64, u64, u64, u64) { return nullptr; }
bool gxv_boot_args_available() { return false; }
bool gxv_get_boot_arg(const char*, void*, u32) { return false; }

namespace {
constexpr u32 kWidth = 300, kHeight = 40;
constexpr u32 kControl = 0x98004, kCode = 0x98010, kFirstBrightness = 0x98014;
constexpr auto kProperty = GXV::RuntimeProperty::enableSPUC;

struct Pipe : NativePipe {
  std::vector<u8> read_host_product_property(const char* name) override {
    if (const auto action = std::exchange(before_answer, nullptr)) action();
    return NativePipe::read_host_product_property(name);
  }
  std::vector<u8> read_host_display_property(const char* name) override {
    if (const auto action = std::exchange(before_answer, nullptr)) action();
    return NativePipe::read_host_display_property(name);
  }
  std::function<void()> before_answer;  // what the host does before it returns the next property
};

struct Subpixels : testing::Test {
  Subpixels() {
    native_start_threads();
    pipe.width = kWidth;
    pipe.height = kHeight;
    pipe.product["extended-panel-id"] = std::vector<u8>(25, 'p');
    data.panel_id.fill('p');
    data.width = kWidth;
    data.height = kHeight;
    data.value = [](u32 table, u32 colour, u32 brightness, u32 grey) {
      return static_cast<u16>(1000 * grey + 100 * brightness + 10 * colour + table);
    };
    data.sample = [](u32 colour, u32 x, u32 y) {
      return static_cast<s32>((x * (colour + 1) + y * 7) % 255) - 127;
    };
    block.did_boot();
    block.did_power_on();
  }

  GXVStatus send(const spuc_protocol::Chunk& chunk, u64 index, u64 total) {
    const u64 parameters[] = {index, 0, total};
    return pipe.block_data.set_block_data(spuc_protocol::kData, parameters,
                                          {reinterpret_cast<const u8*>(&chunk), sizeof chunk});
  }
  GXVStatus upload(std::span<const u8> bytes) {
    GXVStatus status = GXV_OK;
    const auto chunks = host::split_into_chunks(bytes);
    for (u32 i = 0; i < chunks.size() && status == GXV_OK; ++i) status = send(chunks[i], i, bytes.size());
    settle();
    return status;
  }
  void settle() {  // waits until the worker has prepared the data
    block.will_power_off();
    for (int i = 0; i < 20; ++i) KSQ_thread_yield();
  }
  GXVStatus upload(u16 lowest, u16 highest) {
    data.lowest = lowest;
    data.highest = highest;
    return upload(data.pack());
  }
  void frame() { EXPECT_EQ(block.program_frame(*request, false), GXV_OK); }
  void frame_at(u32 nits) {
    block.set_brightness(nits << 16);
    frame();
  }
  u32 reg(u32 offset) { return static_cast<u32>(pipe.registers.get(offset)); }
  spuc_protocol::Status status() {
    spuc_protocol::Status record;
    EXPECT_EQ(block.get_status(record), GXV_OK);
    return record;
  }

  NativeChip chip;
  Pipe pipe;
  GXV::UPBlock_SPUC_v1 block{pipe};
  const Ref<GXV::SwapRequest> request = make<GXV::SwapRequest>();
  host::SubpixelData data;
};

TEST_F(Subpixels, WritesTheFactorysCorrectionPlanes) {
  EXPECT_EQ(upload(0, 500), GXV_OK);
  frame_at(300);
  EXPECT_EQ(reg(kControl), 3u);
  EXPECT_EQ(reg(kCode), 300u);
  // For this panel, the register contains a code instead of the brightness in nits.
  pipe.panel = &GXV::kPanelTypes[3];
  frame_at(301);
  EXPECT_EQ(reg(kCode), 205u);
  EXPECT_EQ(reg(0x9800C), kHeight << 16 | kWidth);
  constexpr u32 kColumns = kWidth / 2 + 1, kRows = kHeight / 2 + 1;
  for (u32 colour = 0; colour < 3; ++colour) {
    EXPECT_EQ(reg(0x98074 + 4 * colour), kRows << 16 | 256);
    const auto samples = native_io_memory(reg(0x98080 + 4 * colour)),
               entries = native_io_memory(reg(0x980B0 + 4 * colour));
    for (u32 y = 0; y < kRows; ++y)
      for (u32 x = 0; x < kColumns; ++x) {
        const u32 entry = reinterpret_cast<const u32*>(entries.data())[2 * y + x / 128];
        BicSampleRun run;
        ASSERT_TRUE(
            decode_bic_map_run({.sample_bits = 8}, entry, samples.first(reg(0x9808C + 4 * colour)), run));
        ASSERT_EQ(run[x % 128] - 128, data.sample(colour, x, y)) << x << ' ' << y;
      }
  }
}

TEST_F(Subpixels, CorrectionCurvesHaveExtraPointsForDarkGreys) {
  constexpr u32 kPlace = 3 * 1 + 2;  // the second brightness, blue
  constexpr u32 kValues = 0x9A7BC + 64 * kPlace, kOutputs = 0x9B8C0 + 60 * kPlace,
                kIndex = 0x9C07C + 64 * kPlace;
  constexpr u32 kGreys = 0x9A000 + 60 * kPlace, kGreySlopes = 0x9B080 + 64 * kPlace;
  constexpr u32 kFirst = 1000 + 900 + 20;  // `data.value` for blue and grey 1 at the second lowest brightness
  EXPECT_EQ(upload(0, 500), GXV_OK);
  frame_at(300);
  EXPECT_EQ(reg(kFirstBrightness), 2u);
  EXPECT_EQ(reg(kFirstBrightness + 40), 1000u);
  EXPECT_EQ(reg(0x98040), 0x1000'0000u / 18);
  const auto words = [&](u32 offset, u32 count) {
    std::vector<u32> values;
    for (u32 i = 0; i < count; ++i) values.push_back(reg(offset + 4 * i));
    return values;
  };
  using Words = std::vector<u32>;
  EXPECT_EQ(words(kGreys, 3), (Words{1, 63, 20 * 16383 / 255}));
  EXPECT_EQ(words(kGreySlopes, 2), (Words{0x1000'0000, 0x1000'0000 / 62}));
  EXPECT_EQ(words(kValues, 5), (Words{0, 512, kFirst - 512, kFirst, kFirst + 1000}));
  EXPECT_EQ(words(kOutputs, 4), (Words{512, kFirst + 1 - 512, kFirst + 1, kFirst + 1001}));
  EXPECT_EQ(words(kIndex, 4), (Words{0, 0, 64, 20 * 16383 / 255}));

  pipe.node["spuc-lut-war"] = {0};
  EXPECT_EQ(upload(500, 600), GXV_OK);
  frame_at(550);
  EXPECT_EQ(words(kGreys, 2), (Words{20 * 16383 / 255, 40 * 16383 / 255}));
  EXPECT_EQ(words(kValues, 2), (Words{920, kFirst}));
  EXPECT_EQ(words(kOutputs, 2), (Words{920, kFirst}));
  EXPECT_EQ(words(kIndex, 3), (Words{0, 0, 20 * 16383 / 255}));
}

TEST_F(Subpixels, SelectsTheDataSetForTheBrightnessUnlessDisabled) {
  EXPECT_EQ(pipe.properties.set(kProperty, true), GXV_ERROR);  // there is no data yet
  EXPECT_EQ(upload(0, 100), GXV_OK);
  data.brightness.back() = 3;
  EXPECT_EQ(upload(100, 500), GXV_OK);
  const auto shown = [&](u32 nits) {
    frame_at(nits);
    return reg(kFirstBrightness);
  };
  EXPECT_EQ(shown(100), 2u);
  EXPECT_EQ(shown(101), 3u);
  EXPECT_EQ(shown(501), 3u);  // there is no better data
  const int requested_frames = pipe.requested_frames;
  EXPECT_EQ(shown(50), 2u);
  // The new brightness needs other data, so the block requests a frame itself. Otherwise, the data would only change
  // with the host's next picture.
  EXPECT_GT(pipe.requested_frames, requested_frames);
  EXPECT_EQ(status().count, 2u);
  EXPECT_EQ(status().current_highest, 100.0f);

  pipe.registers.set(kFirstBrightness, 77);
  frame();  // writes nothing, because the brightness is the same
  EXPECT_EQ(reg(kFirstBrightness), 77u);
  block.did_power_on();
  frame();
  EXPECT_EQ(reg(kFirstBrightness), 2u);

  EXPECT_EQ(pipe.properties.set(kProperty, false), GXV_OK);
  EXPECT_EQ(shown(300), 2u);
  EXPECT_EQ(reg(kControl), 2u);
  EXPECT_FALSE(status().is_enabled);
  EXPECT_EQ(pipe.properties.set(kProperty, true), GXV_OK);
  frame();
  EXPECT_EQ(reg(kControl), 3u);
  EXPECT_EQ(reg(kFirstBrightness), 3u);
}

TEST_F(Subpixels, KeepsTheOldDataIfNewDataIsInvalid) {
  EXPECT_EQ(upload(0, 100), GXV_OK);
  EXPECT_EQ(upload(100, 500), GXV_OK);
  frame_at(50);
  EXPECT_EQ(upload(50, 60), GXV_UNSUPPORTED);  // overlaps with data that is in use
  data.highest = 300;
  data.lowest = 200;
  const std::vector<u8> good = data.pack();
  const auto refused = [&](u32 place, u8 value) {
    std::vector<u8> bytes = good;
    bytes[place] = value;
    return upload(bytes) == GXV_UNSUPPORTED && status().count == 2 && status().sets[1].highest == 500;
  };
  EXPECT_TRUE(refused(0, 5));       // unknown version
  EXPECT_TRUE(refused(4, 0));       // wrong identifier of the format
  EXPECT_TRUE(refused(190, 'q'));   // identifier of another panel
  EXPECT_TRUE(refused(212, 4));     // unsupported subsampling
  EXPECT_TRUE(refused(217, 0));     // no columns
  EXPECT_TRUE(refused(221, 2));     // the lower limit of the brightness, 712 nits, is above the upper one
  EXPECT_TRUE(refused(227, 0xFF));  // wrong length
  EXPECT_TRUE(refused(5000, good[5000] ^ 1));
  EXPECT_EQ(upload(good), GXV_OK);
  EXPECT_EQ(status().count, 2u);
  EXPECT_EQ(status().sets[1].highest, 300.0f);

  data.greys[0] = 1;
  // Accepted, because only the worker checks that the greys begin with 0.
  EXPECT_EQ(upload(400, 500), GXV_OK);
  EXPECT_FALSE(status().sets[2].is_ready);
  frame_at(450);
  EXPECT_EQ(status().current_highest, 100.0f);
}

// The hardware reads the old data until it shows a frame that uses the new data.
TEST_F(Subpixels, KeepsReplacedDataUntilTheHardwareHasReleasedThem) {
  EXPECT_EQ(upload(0, 100), GXV_OK);
  frame_at(50);
  const u32 samples = reg(0x98080);
  EXPECT_EQ(pipe.properties.set(kProperty, false), GXV_OK);
  frame();
  EXPECT_EQ(upload(0, 100), GXV_OK);
  EXPECT_FALSE(native_io_memory(samples).empty());
  block.mark_all_registers_dirty();  // as if the last frame had been discarded
  frame();
  EXPECT_FALSE(native_io_memory(samples).empty());
  frame_at(60);
  EXPECT_THROW(native_io_memory(samples), std::out_of_range);
}

TEST_F(Subpixels, DiscardsAnUploadIfChunksArriveOutOfOrder) {
  const std::vector<u8> bytes = data.pack();
  const auto chunks = host::split_into_chunks(bytes);
  ASSERT_GT(chunks.size(), 2u);
  EXPECT_EQ(send(chunks[0], 0, bytes.size()), GXV_OK);
  EXPECT_EQ(send(chunks[2], 2, bytes.size()), GXV_ERROR);
  EXPECT_EQ(send(chunks[1], 1, bytes.size()), GXV_ERROR);  // the whole upload was discarded
  EXPECT_EQ(send(chunks[0], 0, ~0u), GXV_ERROR);
  spuc_protocol::Chunk only = chunks[0];
  only.total = 1000;
  EXPECT_EQ(send(only, 0, 4001), GXV_ERROR);
  EXPECT_EQ(upload(bytes), GXV_OK);
  EXPECT_EQ(status().count, 1u);
}

TEST_F(Subpixels, AllowRequestsDuringACallToTheHost) {
  constexpr u32 kUrgent = 20;  // makes the test run before the worker that prepares the data
  pipe.before_answer = [&] { block.will_power_off(); };
  block.load();
  _ksq_thread_set_base_priority(nullptr, kUrgent);
  const std::vector<u8> bytes = data.pack();
  const auto chunks = host::split_into_chunks(bytes);
  const auto send_all = [&] {
    GXVStatus status = GXV_OK;
    for (u32 i = 0; i < chunks.size() && status == GXV_OK; ++i) status = send(chunks[i], i, bytes.size());
    return status;
  };
  pipe.before_answer = [&] { EXPECT_EQ(send_all(), GXV_OK); };
  EXPECT_EQ(send_all(), GXV_UNSUPPORTED);
  _ksq_thread_set_base_priority(nullptr, kTestThreadPriority);
  settle();
  EXPECT_EQ(status().count, 1u);
  EXPECT_TRUE(status().sets[0].is_ready);
}

TEST_F(Subpixels, RejectsDataThatAreTooLargeForTheirFormat) {
  data.version = 2;
  data.width = 368;
  data.height = 448;
  std::vector<u8> bytes(SpucHeader::total(2));
  const std::vector<u8> packed = data.pack();
  std::copy_n(packed.begin(), bytes.size() - SpucHeader::kDigestSize, bytes.begin());
  EXPECT_EQ(upload(bytes), GXV_UNSUPPORTED);  // too large for the fixed size of version 2
  data.sample = [](auto...) { return 5; };
  EXPECT_EQ(upload(data.pack()), GXV_OK);
  EXPECT_TRUE(status().sets[0].is_ready);
}
}  // namespace
