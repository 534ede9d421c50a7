// needs: images/hubfw
// The host, the sound exposure service and wrist raises use the same microphone. Each starts and stops it at random,
// while the host sleeps and wakes.
#include <gtest/gtest.h>

#include <random>

#include "common/reader.h"
#include "host/hub/audio.h"
#include "host/hub/machine.h"
#include "hub/audio/exposure/protocol.h"

namespace {
constexpr u32 kHistory = 16'000;  // number of latest samples that `Recording` keeps for comparison

// Returns the sample that follows `sample`. The samples count up, so that gaps are noticed.
constexpr s16 after(s16 sample) { return sample < 30'000 ? static_cast<s16>(sample + 1) : s16{-30'000}; }

// Checks by the positions of the received samples that none is missing or repeated.
class Recording {
 public:
  void add_sound(const host::RecordedSound& sound) {
    const std::vector<s16>& samples = sound.samples;
    const u64 end = sound.stream.position / sizeof(s16), start = end - samples.size();
    const bool is_history = sound.packet.kind == AudioPacketKind::history;
    if (is_history) {
      EXPECT_GT(histories_due, 0u) << "told again what it has heard";
    }
    histories_due = is_history ? histories_due - 1 : 0;
    if (!may_have_gap) {
      EXPECT_TRUE(is_history ? start <= end_ : start == end_) << end_ << " to " << start;
    }
    EXPECT_GE(end, end_) << "out of order";
    for (u64 i = 1; i < samples.size(); ++i) EXPECT_EQ(samples[i], after(samples[i - 1]));
    for (u64 i = start; i < end; ++i) {
      s16& known = samples_[i % kHistory];
      if (i >= end_)
        known = samples[i - start];
      else
        EXPECT_EQ(known, samples[i - start]) << "heard before in another way";
    }
    if (!may_have_gap && start == end_) {
      EXPECT_EQ(samples[0], after(last_));
    }
    last_ = samples.back();
    received += end - std::max(start, end_);
    end_ = end;
    may_have_gap = false;
  }

  bool may_have_gap = true;  // whether samples may be missing before the next ones
  u64 received = 0;
  // Number of packets with earlier samples (AudioPacketKind::history) that may precede the next new samples.
  u32 histories_due = 0;

 private:
  std::array<s16, kHistory> samples_{};
  u64 end_ = 0;
  s16 last_ = 0;
};

struct MicrophoneSamples : testing::Test {
  struct Booted : host::HubMachine {
    Booted() {
      session.boot();
      driver.start();
    }
  };
  MicrophoneSamples() {
    microphone.samples = [sample = s16{0}]() mutable { return sample = after(sample); };
    audio.on_sound = [this](const host::RecordedSound& sound) { recording.add_sound(sound); };
  }

  // Returns how many bytes of sound the measurement of the sound exposure has received.
  u32 measured_bytes() { return Reader(audio.property('sen0', 110).data).read<u32>(); }

  Booted machine;
  soc::Microphone& microphone = machine.board.microphone;
  host::HubAudio audio{machine.driver};
  host::HubService& exposure = machine.driver.service("bev-envsense");
  Recording recording;
};

TEST_F(MicrophoneSamples, AreNotLostWhenClientsStartOrStop) {
  constexpr soc::Time kDuration = 20 * soc::kSecond;  // the test also passes with an hour
  constexpr u32 kAudioLink = 37;
  const host::LinkEndpoint& link = machine.driver.link(kAudioLink);
  std::mt19937 random(1);
  const auto pick = [&](u32 count) { return static_cast<u32>(random() % count); };
  ASSERT_EQ(exposure.set(kExposureConfiguration, ExposureConfiguration{.period = 400, .duration = 150}),
            IoStatus::ok);
  bool host_listens = false, is_measured = false, is_raised = false, sleeps = false;
  u32 measured_before = 0;
  while (machine.chip.now() < kDuration) {
    switch (sleeps ? 3 : pick(4)) {
      case 0:
        host_listens = !host_listens;
        recording.may_have_gap |= host_listens;
        recording.histories_due += host_listens;
        ASSERT_EQ(audio.power('lpai', host_listens ? 'runn' : 'idle'), IoStatus::ok);
        break;
      case 1:
        is_measured = !is_measured;
        if (is_measured) {
          measured_before = measured_bytes();
        } else {
          const u32 received = measured_bytes() - measured_before;
          machine.session.run_for(soc::kMillisecond);  // lets a measurement take place
          const u32 measured = Reader(exposure.get(kProcessedBytes).data).read<u32>();
          EXPECT_GE(measured, received);
          EXPECT_LE(measured, measured_bytes() - measured_before);
        }
        ASSERT_EQ(exposure.command(is_measured ? kStartMeasuring : kStopMeasuring).status, IoStatus::ok);
        break;
      case 2:
        is_raised = !is_raised;
        ASSERT_EQ(audio.power('lgai', is_raised ? 'runn' : 'idle'), IoStatus::ok);
        break;
      default:
        sleeps = !sleeps;
        recording.histories_due += !sleeps;
        if (sleeps)
          machine.driver.stop();
        else
          machine.driver.start();
        recording.may_have_gap |= !host_listens;
        machine.session.run_until([&] { return !sleeps || link.state() == LinkConversation::stopped; },
                                  soc::kSecond);
        microphone.has_crystal = !sleeps;
    }
    machine.session.run_for((50 + pick(800)) * soc::kMillisecond);
  }
  EXPECT_GT(recording.received, kDuration / soc::kSecond * 16'000 / 4);
  EXPECT_EQ(microphone.lost_bytes(), 0u);
}
}  // namespace
