#include "hub/audio/playback/mixer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "common/bytes.h"

IoStatus HMX_failure(IoStatus status, const char*, u32) { return status; }
void HMX_log_line(u32, const char*, u32, const char*, ...) {}

namespace {
constexpr s32 kUnity = 1 << 16;

struct Mixer : testing::Test {
  Mixer() {
    add(0, 16, std::array<s16, 4>{1000, -1000, 32'000, -32'000});
    add(1, 8, std::array<s8, 2>{10, -10});
    add(2, 32, std::array<s32, 2>{100 << 16, -100 * 65'536});
  }
  template <typename Samples>
  void add(u16 id, u8 bits, const Samples& samples) {
    const WaveformHeader header{
        .descriptor = {'PCM ', 2, id}, .rate = 48'000, .sample_bits = bits, .size = sizeof samples};
    std::array<std::byte, sizeof header + sizeof samples> asset;
    std::memcpy(asset.data(), &header, sizeof header);
    std::memcpy(asset.data() + sizeof header, &samples, sizeof samples);
    EXPECT_EQ(assets.load(asset), IoStatus::ok);
  }

  using Frames = std::vector<std::array<s16, 2>>;
  Frames play(std::initializer_list<ClientPlayHapticRequest::Entry> entries,
              u32 duration = ClientPlayHapticRequest::kPlayToEnd) {
    ClientPlayHapticRequest request{.duration = duration, .count = static_cast<u32>(entries.size())};
    std::ranges::copy(entries, request.entries);
    return mixer.prepare(request, assets) == IoStatus::ok ? read() : Frames();
  }
  Frames read() {
    Frames frames(mixer.remaining_frames() + 1);
    const auto bytes = std::as_writable_bytes(std::span(frames));
    EXPECT_EQ(mixer.read(bytes.first(8)).size(), std::min<u64>(8, 4 * (frames.size() - 1)));
    EXPECT_EQ(mixer.read(bytes.subspan(8)).size(), 4 * (frames.size() - 1) - 8);
    frames.pop_back();
    return frames;
  }

  std::array<std::byte, 1024> memory{};
  std::array<AssetStore::Slot, 3> slots{};
  AssetStore assets{read_waveform, slots, AssetMemory(memory, 16)};
  HapticMixer mixer;
};

TEST_F(Mixer, EachAmplifierChannelPlaysItsOwnWaveform) {
  EXPECT_EQ(play({{1, 0, 0, kUnity}}), (Frames{{1000, 0}, {-1000, 0}, {32'000, 0}, {-32'000, 0}}));
  EXPECT_EQ(play({{16, 0, 1, -kUnity / 2}, {1, 1, 0, kUnity}}),
            (Frames{{2560, 0}, {-2560, -500}, {0, 500}, {0, -16'000}, {0, 16'000}}));
  EXPECT_EQ(play({{16, 2, 0, 2 * kUnity}}), (Frames{{0, 200}, {0, -200}}));
  EXPECT_EQ(play({{1, 0, 0, 2 * kUnity}}), (Frames{{2000, 0}, {-2000, 0}, {32'767, 0}, {-32'768, 0}}));
  EXPECT_EQ(play({{1, 0, 0, kUnity}}, 2), (Frames{{1000, 0}, {-1000, 0}}));
  EXPECT_EQ(play({{1, 3, 0, kUnity}}), Frames());
}

TEST_F(Mixer, UsesTheNewSamplesIfAPreparedWaveformIsReplaced) {
  ClientPlayHapticRequest request{.duration = 5, .count = 1};
  request.entries[0] = {1, 0, 0, kUnity};
  ASSERT_EQ(mixer.prepare(request, assets), IoStatus::ok);
  add(0, 16, std::array<s16, 20>{1, 2, 3, 4, 5});
  EXPECT_EQ(read(), (Frames{{1, 0}, {2, 0}, {3, 0}, {4, 0}, {5, 0}}));
}

TEST_F(Mixer, StartsNothingBeforeTheHardwareHasSettled) {
  mixer.safety_offset = 3;
  EXPECT_EQ(play({{1, 1, 0, kUnity}}), (Frames{{0, 0}, {0, 0}, {0, 0}, {2560, 0}, {-2560, 0}}));
  EXPECT_EQ(play({{1, 1, 4, kUnity}}), (Frames{{0, 0}, {0, 0}, {0, 0}, {0, 0}, {2560, 0}, {-2560, 0}}));
  EXPECT_EQ(play({{1, 1, 0, kUnity}}, 1), (Frames{{0, 0}, {0, 0}, {0, 0}, {2560, 0}}));
}
}  // namespace
