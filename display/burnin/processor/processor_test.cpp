// needs: display/native/io_memory.cpp
#include "display/burnin/processor/processor.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "display/burnin/processor/host_protocol.h"
#include "display/burnin/processor/map_decoder.h"
#include "display/native/host.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"

namespace {
constexpr BicConfig kPanel{
    .width = 140, .height = 30, .widths = {70, 140, 70}, .heights = {30, 30, 30}, .raw_intervals = {11, 3}};

struct Memory {
  explicit Memory(u32 size) : bytes(size), memory(bytes, 0) {}
  std::vector<u8> bytes;
  IoMemory memory;
};

struct BicProcessorTest : testing::Test {
  BicProcessorTest() {
    native_start_threads();
    EXPECT_TRUE(processor->setup(params, kPanel));
  }

  template <typename Command>
  BicResult finish(Command command) {
    is_done = false;
    const GXVStatus status = command(BicCompletion{this, [](void* test, const BicResult& result) {
                                                     static_cast<BicProcessorTest*>(test)->result = result;
                                                     static_cast<BicProcessorTest*>(test)->is_done = true;
                                                   }});
    if (status != GXV_OK) return {status};
    while (!is_done) KSQ_thread_yield();
    return result;
  }
  BicResult init(const IoMemory* saved = nullptr, BicSubsampling scale = {}) {
    return finish(
        [&](auto completion) { return processor->init(completion, saved, scale) ? GXV_OK : GXV_INVALID; });
  }
  std::vector<u32> save(BicSubsampling scale) {
    Memory output(processor->history_bytes(scale));
    EXPECT_EQ(finish([&](auto completion) {
                return processor->export_saved_history(completion, output.memory, scale, false);
              }).size,
              output.bytes.size());
    const auto words = output.memory.as<u32>();
    return {words.begin(), words.end()};
  }

  // Fills the history with known values.
  void wear_at_random() {
    const u32 samples = (70 + 140 + 70) * 30;
    history.resize(samples);
    BicExposureSums usage{IoMemory(used, 0), {0, 70 * 30 * 4, 210 * 30 * 4}};
    const auto words = usage.memory.as<u32>();
    for (u32 i = 0; i < samples; ++i)
      history[i] = words[i] = static_cast<u32>(random() % 200'000'000 + 1'000);
    init();
    EXPECT_EQ(
        finish([&](auto completion) { return processor->request_update(completion, usage, 32); }).status,
        GXV_OK);
  }
  std::vector<u32> channel(u32 index) const {
    const u32 starts[] = {0, 70 * 30, 210 * 30, 280 * 30};
    return {history.begin() + starts[index], history.begin() + starts[index + 1]};
  }
  u32 loss(u32 value, double time, double exponent) const {
    return static_cast<u32>(std::min(4000.0, 1e4 * (1 - std::exp(-std::pow(value / 32.0 / time, exponent)))) +
                            0.5);
  }

  NativeChip chip;
  NativeHost host;
  const BicParams& params = bics_params(30);
  std::unique_ptr<BICProcessor> processor = BICProcessor::create(BICProcessor::kOnDevice);
  std::vector<u8> used = std::vector<u8>(280 * 30 * 4);
  std::vector<u32> history;
  std::mt19937 random{3};
  BicResult result;
  bool is_done = false;
};

TEST_F(BicProcessorTest, NewProcessorContinuesWithTheSavedHistory) {
  wear_at_random();
  EXPECT_EQ(save({}), history);
  for (const BicSubsampling scale : {BicSubsampling{2, 2}, {4, 2}, {1, 4}}) {
    const std::vector<u32> saved = save(scale);
    const u32 across = (70 + scale.x - 1) / scale.x;
    for (const auto& [x, y] :
         {std::pair{0u, 0u}, {69u, 29u}, {33u, 17u}}) {  // a block in the middle and two at the edges
      const u32 left = x / scale.x * scale.x, top = y / scale.y * scale.y;
      u64 sum = 0, count = 0;
      for (u32 row = top; row < std::min(top + scale.y, 30u); ++row)
        for (u32 column = left; column < std::min(left + scale.x, 70u); ++column, ++count)
          sum += history[row * 70 + column];
      EXPECT_EQ(saved[y / scale.y * across + x / scale.x], sum / count);
    }
    Memory memory(static_cast<u32>(4 * saved.size()));
    std::ranges::copy(saved, memory.memory.as<u32>().begin());
    auto first = std::exchange(processor, BICProcessor::create(BICProcessor::kOnDevice));
    ASSERT_TRUE(processor->setup(params, kPanel));
    EXPECT_EQ(init(&memory.memory, scale).status, GXV_OK);
    EXPECT_EQ(save(scale), saved);
    std::swap(processor, first);
  }
}

TEST_F(BicProcessorTest, WearHistoryDoesNotOverflow) {
  init();
  BicExposureSums usage{IoMemory(used, 0)};
  const auto words = usage.memory.as<u32>();
  const auto update = [&](auto completion) { return processor->request_update(completion, usage, 32); };
  words[5] = 0xFFFF'FFF0;
  finish(update);
  words[5] = 0x20;
  finish(update);
  EXPECT_EQ(save({})[5], 0xFFFF'FFF0u);
}

TEST_F(BicProcessorTest, CalculatesMapsFromSaturatedHistory) {
  Memory saved(processor->history_bytes({}));
  std::ranges::fill(saved.bytes, u8{0xFF});  // the content of erased storage
  ASSERT_EQ(init(&saved.memory).status, GXV_OK);
  std::vector<u32> table(1024);
  std::vector<u8> data(100'000);
  const BicMap map{table, data};
  EXPECT_EQ(finish([&](auto completion) {
              return processor->request_gain_full(completion, {map, map, map});
            }).status,
            GXV_OK);
}

TEST_F(BicProcessorTest, ReportsTheWearOfEachColour) {
  wear_at_random();
  BimRecord record{};
  ASSERT_EQ(finish([&](auto completion) { return processor->request_bim(completion, record); }).status,
            GXV_OK);
  for (u32 c = 0; c < 3; ++c) {
    std::vector<u32> values = channel(c), maxima;
    const std::size_t width = values.size() / 30;
    for (std::size_t x = 0; x < width; ++x) {
      maxima.push_back(0);
      for (std::size_t y = 0; y < 30; ++y) maxima[x] = std::max(maxima[x], values[y * width + x]);
    }
    std::ranges::sort(values);
    std::ranges::sort(maxima);
    const auto expect = [&](u32 told, u32 value) {
      EXPECT_NEAR(told, loss(value, params.ageing_time[c], 0.6), 1);
    };
    expect(record.statistics.lowest[c], values.front());
    expect(record.statistics.median[c], values[values.size() / 2 - 1]);
    expect(record.statistics.highest[c], values.back());
    expect(record.statistics.column_maxima[0][c], maxima[5 * width / 1000]);
    expect(record.statistics.column_maxima[25][c], maxima[490 * width / 1000]);
    expect(record.statistics.column_maxima[51][c], maxima[995 * width / 1000]);
  }
}

TEST_F(BicProcessorTest, ReportsTheWearOfRegions) {
  wear_at_random();
  TbimRecord record{};
  const auto request = [&](auto completion) { return processor->request_tbim(completion, record); };
  EXPECT_EQ(finish(request).status, GXV_UNSUPPORTED);
  const BicRegion regions[] = {{10, 3, 19, 12}};
  processor->set_regions(regions);
  ASSERT_EQ(finish(request).status, GXV_OK);
  const std::vector<u32> red = channel(0);
  u32 highest = 0;
  for (u32 y = 3; y <= 12; ++y)
    for (u32 x = 5; x <= 9; ++x) highest = std::max(highest, red[y * 70 + x]);
  EXPECT_NEAR(record.losses[0][0].highest, loss(highest, params.common_time, 0.6), 1);
}

TEST_F(BicProcessorTest, CompensationGainsRestoreTheLightLostByAgeing) {
  wear_at_random();
  std::vector<u32> tables[2][3];
  std::vector<u8> data[2][3];
  BicMaps maps[2];
  for (u32 kind = 0; kind < 2; ++kind)
    for (u32 c = 0; c < 3; ++c) {
      tables[kind][c].resize(1024);
      data[kind][c].resize(100'000);
      maps[kind][c] = {tables[kind][c], data[kind][c]};
    }
  const BicResult gains =
      finish([&](auto completion) { return processor->request_gain_full(completion, maps[0]); });
  ASSERT_EQ(gains.status, GXV_OK);
  const auto read = [&](const BicMap& map, u32 width, u32 x, u32 y) {
    BicSampleRun run;
    EXPECT_TRUE(
        decode_bic_map_run({}, map.table[y * BicMapFormat::runs_per_row(width) + x / 128], map.data, run));
    return run[x % 128];
  };
  const std::vector<u32> green = channel(1), blue = channel(2);
  // The gain that restores the light which the subpixel has lost by ageing.
  const auto sample = [&](u32 value, u32 c) {
    const double age = std::pow(value / 32.0 / params.ageing_time[c], 0.6);
    return std::min(std::exp(age) - 1, 1023.0 / 2048) * 2048;
  };
  for (u32 i = 0; i < 140 * 30; i += 37)
    EXPECT_NEAR(read(maps[0][1], 140, i % 140, i / 140), sample(green[i], 1), 0.6);
  EXPECT_NEAR(gains.highest_gains[2] * 2048, sample(*std::ranges::max_element(blue), 2), 0.01);

  // The new map contains the mean value of each block of 2 x 2 samples. It has one more row and one more column than
  // there are blocks; these repeat the last block.
  const BicMapSizes sizes = {{{36, 16}, {71, 16}, {36, 16}}};
  ASSERT_EQ(finish([&](auto completion) {
              return processor->request_resample(completion, maps[0], maps[1], {2, 2}, sizes);
            }).status,
            GXV_OK);
  for (const auto& [x, y] : {std::pair{0u, 0u}, {69u, 14u}, {30u, 7u}}) {
    u32 sum = 0;
    for (u32 i = 0; i < 4; ++i) sum += read(maps[0][1], 140, 2 * x + i % 2, 2 * y + i / 2);
    EXPECT_EQ(read(maps[1][1], 71, x, y), sum / 4);
  }
  EXPECT_EQ(read(maps[1][1], 71, 70, 15), read(maps[1][1], 71, 70, 14));
}

TEST_F(BicProcessorTest, ExecutesOneCommandAtATime) {
  BimRecord record;
  EXPECT_EQ(processor->request_bim({}, record), GXV_NOT_READY);
  init();
  EXPECT_FALSE(processor->init({}, nullptr, {}));
  _ksq_thread* const self = _ksq_thread_get_current_thread_pointer();
  _ksq_thread_set_base_priority(self, 20);  // so that the processor's thread must wait
  ASSERT_EQ(processor->request_bim({}, record), GXV_OK);
  EXPECT_EQ(processor->request_bim({}, record), GXV_NOT_READY);
  _ksq_thread_set_base_priority(self, 1);
  EXPECT_EQ(processor->request_bim({}, record), GXV_OK);
}

TEST_F(BicProcessorTest, RefusesCommandsUntilThereIsMemoryForTheHistory) {
  constexpr u32 kHuge = 1 << 16;
  ASSERT_TRUE(processor->setup(params, {.widths = {kHuge, kHuge, kHuge}, .heights = {kHuge, kHuge, kHuge}}));
  EXPECT_EQ(init().status, GXV_NO_MEMORY);
  BimRecord record;
  const auto report = [&](auto completion) { return processor->request_bim(completion, record); };
  EXPECT_EQ(finish(report).status, GXV_NOT_READY);
  ASSERT_TRUE(processor->setup(params, kPanel));
  EXPECT_EQ(init().status, GXV_OK);
  EXPECT_EQ(finish(report).status, GXV_OK);
}

TEST_F(BicProcessorTest, RefusesUnsupportedCommands) {
  init();
  Memory small(10);
  EXPECT_EQ(processor->export_saved_history({}, small.memory, {3, 1}, false), GXV_UNSUPPORTED);
  EXPECT_EQ(processor->export_saved_history({}, small.memory, {}, false), GXV_INVALID);
  EXPECT_EQ(processor->request_resample({}, {}, {}, {}, {}), GXV_INVALID);
  EXPECT_EQ(processor->request_gain({}, {{{2, 2}}}, {{{70, 30}, {140, 30}, {70, 30}}}, {}), GXV_UNSUPPORTED);
  EXPECT_EQ(BICProcessor::create(2), nullptr);
}

// The host's answers may contain invalid positions of the colours in the buffer, which must be ignored, and gains
// outside the range from 0 to 1, which must be rejected.
TEST_F(BicProcessorTest, RejectsInvalidGainsCalculatedByTheHost) {
  constexpr Call<'D751', std::array<u8, 16>(std::array<u8, 28>)> kUpdate;
  constexpr Call<'D753', std::array<u8, 2520>(std::array<u8, 2528>)> kGains;
  double gain = 0;
  host.answer(kUpdate, [](const auto&) {
    std::array<u8, 16> answer{};
    std::fill_n(answer.begin(), 12, 0xEE);  // invalid offsets, followed by a status that reports success
    return answer;
  });
  host.answer(kGains, [&](const auto&) {
    std::array<u8, 2520> answer{};
    std::memcpy(&answer[12 + 8], &gain, sizeof gain);  // gain of green
    return answer;
  });
  host.answer(driver_calls::burn_in_panel, [](u32, u32, u32, u32) {});
  host.answer(driver_calls::burn_in_regions, [] { return 0u; });
  host.answer(driver_calls::burn_in_has_regions, [] { return 0u; });
  processor = BICProcessor::create(BICProcessor::kHostAssisted);
  ASSERT_TRUE(processor->setup(params, kPanel));
  processor->host_ready(true);
  init();
  BicExposureSums usage{IoMemory(used, 0), {0, 70 * 30 * 2, 210 * 30 * 2}};
  const auto offsets = usage.offsets;
  EXPECT_EQ(finish([&](auto completion) { return processor->request_update(completion, usage, 16); }).status,
            GXV_OK);
  EXPECT_EQ(usage.offsets, offsets);

  std::vector<std::vector<u32>> tables(3, std::vector<u32>(1000));
  std::vector<std::vector<u8>> data(3, std::vector<u8>(100'000));
  BicMaps maps;
  for (u32 i = 0; i < 3; ++i) maps[i] = {tables[i], data[i]};
  for (const auto& [value, is_good] :
       {std::pair(0.0, true), {1.0, true}, {-1.0, false}, {1000.0, false}, {INFINITY, false}, {NAN, false}}) {
    gain = value;
    const GXVStatus status =
        finish([&](auto completion) { return processor->request_gain_full(completion, maps); }).status;
    EXPECT_EQ(status == GXV_OK, is_good) << value;
  }
}
}  // namespace
