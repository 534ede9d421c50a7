#include "hub/haptics/manager.h"

#include <gtest/gtest.h>

#include <deque>
#include <functional>

#include "hub/framework/profile/profiler.h"
#include "hub/framework/services/table.h"
#include "hub/links/sensing/detent.h"
#include "hub/native/framework.h"
#include "kernel/host/io_reporting.h"

KSQ_status _ksq_ioreport_register_channel(const KSQ_ioreport_channel*) { return KSQ_ST_OK; }
Profiler* HMX_profiler_get(u32) { return nullptr; }
void HMX_profile_event11(Profiler*, u32, u32, u32, u32, u32, u32) {}
void HMX_profile_short_data11(Profiler*, u32, const void*, u32) {}

namespace {
constexpr u32 kTwice = 2 << 16;

// Simulated audio service that answers after a delay, or not at all.
class PlayedAudio final : public HMXService {
 public:
  struct Play {
    std::vector<ClientPlayHapticRequest::Entry> entries;
  };

  IoStatus start(RunLoop& run_loop) override {
    answer_.init<&PlayedAudio::answer>(this);
    run_loop.addEventSource(answer_);
    return IoStatus::ok;
  }

  IoStatus processCommand(u32 code, Bytes data, Writer&) override {
    if (const auto action = std::exchange(during_next_command, nullptr)) action();
    if (status != IoStatus::ok) return status;
    Reader reader(data);
    if (code == kPowerRequest) {
      const auto event = reader.read<ClientPowerRequest>();
      events.push_back({event.amplifier, static_cast<AmplifierEvent>(event.state)});
      answers_.push_back(
          [event, this] { event.completion(event.state == kPowerUp ? power_status : 0, event); });
    } else {
      ClientPlayHapticRequest play;
      EXPECT_EQ(code, kHapticRequest);
      std::memcpy(static_cast<void*>(&play), data.data(), data.size());
      EXPECT_EQ(data.size(), ClientPlayHapticRequest::size(play.count));
      if (std::exchange(next_play_fails, false)) {
        failed_play = play;
        return IoStatus::error;
      }
      plays.push_back({{play.entries, play.entries + play.count}});
      answers_.push_back([play] { play.completion(0, play); });
    }
    answer_.signal_after(delay);
    return IoStatus::ok;
  }

  std::vector<std::pair<u32, AmplifierEvent>> events;
  std::vector<Play> plays;
  IoStatus status = IoStatus::ok;
  u32 power_status = 0;
  u64 delay = 100;
  std::function<void()> during_next_command;
  bool next_play_fails = false;
  ClientPlayHapticRequest failed_play;

 private:
  void answer() {
    for (const auto& answer : std::exchange(answers_, {})) answer();
  }

  TimerRunLoopEventSource answer_{};
  std::deque<std::function<void()>> answers_;
};
PlayedAudio audio;

class PlayedHints final : public HMXService {
 public:
  IoStatus processCommand(u32 code, Bytes data, Writer&) override {
    if (code == 23) hints.push_back(Reader(data).read<u32>());
    return IoStatus::ok;
  }
  std::vector<u32> hints;
};
PlayedHints wake_hints;

constinit HapticsManager haptics;
constinit CVLDetent detents;
}  // namespace

SERVICE(audio, audio);
SERVICE(wake_hint, wake_hints);
SERVICE(haptics_manager, haptics);
SERVICE(sensing_detent, detents);

namespace {
struct Haptics : testing::Test {
  Haptics() {
    native_start_services();
    manager = HMX_service_find_by_name("bev-haptics-manager");
    detent = HMX_service_find_by_name("cvl_detent");
    HMX_service_notify(manager, {.kind = Notification::audio_haptics, .code = 1});
    native_run_for(100'000);
    audio.events.clear();
    audio.plays.clear();
    audio.delay = 100;
    wake_hints.hints.clear();
    const std::array<HapticChannelSettings, 2> settings{
        {{0, {kTwice, kTwice}, {1, 2}, {0, 0}, 0}, {0, {kTwice, 0}, {3, 4}, {0, 0}, 0}}};
    EXPECT_EQ(HMX_service_set_property(manager, kChannelSettings, bytes_of(settings), this), IoStatus::ok);
  }

  template <typename T>
  IoStatus call(ServiceRecord* service, u32 code, const T& data) {
    Writer none({});
    return HMX_service_call(service, code, bytes_of(data), none);
  }
  IoStatus play(u32 client, s32 first_gain = 10, s32 second_gain = 20) {
    return call(manager, kPlayAsset,
                PlayAssetRequest{.client = client, .gains = {first_gain, second_gain}, .assets = {5, 6}});
  }
  IoStatus turn(s16 steps, u32 duration) {
    return call(detent, kDetentStepAlias, DetentEvent{.duration = duration, .steps = steps});
  }

  ServiceRecord* manager;
  ServiceRecord* detent;
};

constexpr std::pair<u32, AmplifierEvent> kFirstUp{16, kPowerUp}, kSecondUp{1, kPowerUp},
    kFirstIdle{16, kGoIdle}, kSecondIdle{1, kGoIdle};
using Events = std::vector<std::pair<u32, AmplifierEvent>>;

TEST_F(Haptics, AmplifiersStayOnForAShortTimeAfterPlaying) {
  EXPECT_EQ(play(kHapticsHost, 0, 20), IoStatus::ok);
  native_run_for(5'000);
  ASSERT_EQ(audio.plays.size(), 1u);
  EXPECT_EQ(audio.plays[0].entries, (std::vector<ClientPlayHapticRequest::Entry>{{1, 6, 0, 20}}));
  EXPECT_EQ(audio.events, (Events{kSecondUp, kSecondUp})) << "the second one holds it";
  EXPECT_EQ(play(kHapticsHost), IoStatus::ok);
  native_run_for(5'000);
  EXPECT_EQ(audio.plays.size(), 2u);
  audio.events.clear();
  native_run_for(40'000);
  EXPECT_EQ(audio.events, (Events{kFirstIdle, kSecondIdle}));
}

// While the second amplifier is being switched on, a request also needs the first one, whose time is ending. The host
// replaces this request before it is played.
TEST_F(Haptics, AmplifierDoesNotStayOnForAReplacedRequest) {
  EXPECT_EQ(play(kHapticsHost, 10, 0), IoStatus::ok);
  native_run_for(34'000);
  audio.during_next_command = [&] {
    EXPECT_EQ(play(kHapticsHost, 10, 20), IoStatus::ok);
    native_run_for(3'000);
    EXPECT_EQ(play(kHapticsHost, 0, 20), IoStatus::ok);
  };
  EXPECT_EQ(play(kHapticsHost, 0, 20), IoStatus::ok);
  native_run_for(100'000);
  EXPECT_EQ(std::ranges::count(audio.events, kFirstIdle), 1);
}

TEST_F(Haptics, AreRefusedWithoutAnAudioService) {
  HapticsManager alone;  // has not found the audio service
  alone.notify({.kind = Notification::audio_haptics, .code = 1});
  Writer none({});
  const PlayAssetRequest tap{.gains = {10, 20}, .assets = {5, 6}};
  EXPECT_EQ(alone.processCommand(kPlayAsset, bytes_of(tap), none), IoStatus::not_ready);
}

TEST_F(Haptics, QueueRequestsByTheirPriority) {
  audio.delay = 3'000;
  EXPECT_EQ(turn(1, 10'000), IoStatus::ok);
  native_run_for(4'000);
  ASSERT_EQ(audio.plays.size(), 1u) << "is being played";
  EXPECT_EQ(play(kHapticsHost), IoStatus::ok) << "waits behind the click";
  EXPECT_EQ(play(kHapticsDetent), IoStatus::busy);
  EXPECT_EQ(play(kHapticsHost), IoStatus::no_space);
  EXPECT_EQ(play(3), IoStatus::bad_argument);
  native_run_for(3'000);
  ASSERT_EQ(audio.plays.size(), 2u);
  EXPECT_EQ(play(kHapticsHost), IoStatus::busy) << "the host's own is being played";
  EXPECT_EQ(wake_hints.hints, (std::vector<u32>{58, 57, 58, 64, 57, 59, 57, 63}));
}

TEST_F(Haptics, AmplifierFailureDoesNotBlockLaterRequests) {
  audio.power_status = 1;
  EXPECT_EQ(play(kHapticsDetent), IoStatus::ok);
  native_run_for(2'000);
  EXPECT_TRUE(audio.plays.empty());
  EXPECT_EQ(wake_hints.hints, (std::vector<u32>{58, 62}));
  audio.power_status = 0;
  audio.status = IoStatus::not_ready;
  EXPECT_EQ(play(kHapticsDetent), IoStatus::ok);
  native_run_for(2'000);
  audio.status = IoStatus::ok;
  EXPECT_EQ(play(kHapticsDetent), IoStatus::ok);
  native_run_for(2'000);
  EXPECT_EQ(audio.plays.size(), 1u);
}

// The audio service reports a failed playback as the result of the call, and again through the completion. By then, the
// next request waits for the amplifiers or is already being played.
TEST_F(Haptics, SecondReportOfAFailureDoesNotEndTheNextRequest) {
  for (const u64 time : {1'000, 4'000}) {
    SCOPED_TRACE(time);
    audio.plays.clear();
    audio.delay = 100;
    audio.next_play_fails = true;
    EXPECT_EQ(play(kHapticsHost), IoStatus::ok);
    native_run_for(100'000);
    EXPECT_FALSE(audio.next_play_fails);
    audio.delay = 3'000;
    EXPECT_EQ(play(kHapticsHost), IoStatus::ok);
    native_run_for(time);
    EXPECT_EQ(audio.plays.size(), time < audio.delay ? 0u : 1u);
    audio.failed_play.completion(1, audio.failed_play);
    native_run_for(4'500 - time);
    EXPECT_EQ(audio.plays.size(), 1u);
    EXPECT_EQ(play(kHapticsHost), IoStatus::busy) << "the next request is still being played";
    native_run_for(100'000);
  }
}

TEST_F(Haptics, ClicksAreWeakerWhenTheCrownIsRotatedFaster) {
  struct Case {
    s16 steps;
    u32 duration;
    std::vector<ClientPlayHapticRequest::Entry> entries;
  };
  const auto scaled = [](double scale) { return static_cast<s32>(2 * static_cast<s32>(scale * 65536)); };
  const Case cases[] = {
      {3, 10'000, {{16, 1, 0, scaled(0.01)}, {1, 2, 0, scaled(0.32)}}},
      {-7, 7'000, {{16, 3, 0, scaled(0.006003)}}},
      {65, 100'000, {{16, 1, 0, scaled(0.0080015)}, {1, 2, 0, scaled(0.285)}}},
      {5000, 1, {{16, 1, 0, scaled(0.006003)}, {1, 2, 0, scaled(0.25)}}},
  };
  for (const auto& [steps, duration, entries] : cases) {
    audio.plays.clear();
    EXPECT_EQ(turn(steps, duration), IoStatus::ok);
    native_run_for(2'000);
    ASSERT_EQ(audio.plays.size(), 1u) << steps;
    EXPECT_EQ(audio.plays[0].entries, entries) << steps;
  }
  EXPECT_EQ(turn(0, 5), IoStatus::ok);
  native_run_for(2'000);
  EXPECT_EQ(audio.plays.size(), 1u);
}

TEST_F(Haptics, SmoothingOnlyUsesCrownSpeedsMeasuredSinceItsStart) {
  constexpr u32 kSmoothing = 212;
  const auto smooth = [&](u8 on) {
    EXPECT_EQ(HMX_service_set_property(detent, kSmoothing, bytes_of(on), this), IoStatus::ok);
  };
  const auto strength_of_click = [&] {
    audio.plays.clear();
    EXPECT_EQ(turn(10, 10'000), IoStatus::ok);
    native_run_for(2'000);
    return audio.plays.at(0).entries.at(0).gain;
  };
  smooth(1);
  const s32 first = strength_of_click();
  EXPECT_LT(strength_of_click(), first) << "the smoothed speed still rises, which makes clicks weaker";
  smooth(0);
  smooth(1);
  EXPECT_EQ(strength_of_click(), first);
  smooth(0);
}

TEST_F(Haptics, RejectsInvalidCoefficientsOfTheCrownSpeedFilter) {
  constexpr u32 kNewFilterSetting = 214, kCurrentFilterSetting = 215;
  const u32 too_high[8] = {3}, too_short[] = {2, 1, 1, 1, 1}, good[] = {2, 1 << 16, 0, 0, 1 << 15, 0};
  const auto get = [&] {
    u8 space[64];
    Writer out(space);
    EXPECT_EQ(HMX_service_get_property(detent, kCurrentFilterSetting, out, this), IoStatus::ok);
    return std::vector<u8>(space, space + out.used());
  };
  const std::vector<u8> initial = get();
  EXPECT_EQ(initial.size(), 16u);
  EXPECT_EQ(HMX_service_set_property(detent, kNewFilterSetting, bytes_of(too_high), this),
            IoStatus::bad_argument);
  EXPECT_EQ(HMX_service_set_property(detent, kNewFilterSetting, bytes_of(too_short), this),
            IoStatus::bad_argument);
  EXPECT_EQ(get(), initial);
  EXPECT_EQ(HMX_service_set_property(detent, kNewFilterSetting, bytes_of(good), this), IoStatus::ok);
  const std::vector<u8> now = get();
  EXPECT_TRUE(std::ranges::equal(std::as_bytes(std::span(now)), bytes_of(good)));
}
}  // namespace
