// needs: kernel/scheduler kernel/threads
#include "hub/audio/drivers/shim_channel.h"

#include <gtest/gtest.h>

#include "hub/framework/log.h"
#include "hub/framework/power/power_state_manager.h"
#include "hub/framework/profile/profiler.h"
#include "kernel/native/chip.h"
#include "kernel/native/registers.h"
#include "soc/shim.h"

namespace {
constexpr u64 kBase = 0x1000'0000;
constexpr RegisterWindow channel_window(u32 number) { return {kBase + 0x4000 * u64{number}, 0x4000}; }

u32 traces = 0;
}  // namespace

constinit DmaShim dma_shim({kBase, 0x2000}, 0, {0x1'0010, 0x1'0011, 0x1'0012});
constinit DmaShimChannel microphone_channel(channel_window(1), dma_shim, {.number = 1, .fifo_size = 64});
constinit DmaShimChannel haptic_channel(channel_window(2), dma_shim,
                                        {.number = 2, .direction = ShimDirection::transmit, .fifo_size = 64});
constinit PowerStateManager dma_power([](bool) { return IoStatus::ok; });
void HMX_log_line(u32, const char*, u32, const char*, ...) {}
Profiler* HMX_profiler_get(u32) { return reinterpret_cast<Profiler*>(&traces); }
void HMX_profile_event11(Profiler*, u32, u32, u32, u32, u32, u32) { ++traces; }

namespace {
struct ShimChannels : testing::Test {
  ShimChannels() { EXPECT_EQ(dma_shim.start(), KSQ_ST_OK); }
  static IoStatus configure(ShimChannel& channel, u8 burst, u8 bits) {
    return channel.reconfigure(bytes_of(ShimChannelConfig{burst, bits}));
  }

  NativeChip chip;
  soc::Shim model{chip, {0x1'0012, 0x1'0011, 0x1'0010}, soc::Shim::kFirstBankOffset};
  NativeRegisterWindow window{kBase, soc::Shim::kRegisterWindowSize, model};
  std::array<std::byte, 32> bytes{};
  u32 size = 0;
};

TEST_F(ShimChannels, TransferDataInTheirDirectionOnly) {
  EXPECT_EQ(microphone_shim_channel.enable(false), IoStatus::no_mapping) << "never started";
  ASSERT_EQ(configure(microphone_shim_channel, 4, 16), IoStatus::ok);
  ASSERT_EQ(microphone_shim_channel.enable(true), IoStatus::ok);
  for (u8 i = 0; i < 8; ++i) model.push_byte(1, i);
  EXPECT_EQ(microphone_shim_channel.held(), 8u);
  EXPECT_EQ(microphone_shim_channel.readData(bytes, size), IoStatus::ok);
  EXPECT_EQ(size, 8u);
  EXPECT_EQ(bytes[7], std::byte{7});
  EXPECT_EQ(traces, 2u) << "begins, ends";
  EXPECT_EQ(microphone_shim_channel.writeData(bytes, size), IoStatus::unsupported);

  ASSERT_EQ(output_shim_channel.enable(true), IoStatus::ok);
  EXPECT_EQ(output_shim_channel.writeData(bytes, size), IoStatus::ok);
  EXPECT_EQ(output_shim_channel.held(), 32u);
  EXPECT_EQ(output_shim_channel.readData(bytes, size), IoStatus::unsupported);
}

TEST_F(ShimChannels, SetTheTransferSizeOfTheHardware) {
  ASSERT_EQ(microphone_shim_channel.enable(true), IoStatus::ok);
  for (const auto& [burst, bits] : {std::pair<u8, u8>{3, 16}, {8, 16}, {0, 16}, {1, 24}, {1, 64}})
    EXPECT_EQ(configure(microphone_shim_channel, burst, bits), IoStatus::bad_argument);
  ASSERT_EQ(configure(microphone_shim_channel, 4, 32), IoStatus::ok);
  const soc::Shim::Transfer now = model.transfer(soc::Shim::receive, 1);
  EXPECT_EQ(now.width, 2u);
  EXPECT_EQ(now.burst, 2u);
  ASSERT_EQ(microphone_shim_channel.enable(false), IoStatus::ok);
  ASSERT_EQ(configure(microphone_shim_channel, 1, 8), IoStatus::ok);
  ASSERT_EQ(microphone_shim_channel.enable(true), IoStatus::ok);
  EXPECT_EQ(model.transfer(soc::Shim::receive, 1).width, 0u);
}
}  // namespace
