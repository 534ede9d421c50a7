// needs: images/hubfw
// Hosts that send many requests without waiting for the answers.
#include <gtest/gtest.h>

#include <random>

#include "common/reader.h"
#include "host/hub/haptics.h"
#include "host/hub/machine.h"
#include "hub/audio/exposure/protocol.h"
#include "hub/framework/services/protocol.h"
#include "hub/haptics/protocol.h"

namespace {
constexpr u32 kStates[] = {'idle', 'pwrd', 'runn'};

struct ManyRequests : testing::Test {
  struct Booted : host::HubMachine {
    Booted() {
      session.boot();
      driver.start();
    }
  };
  ManyRequests() {
    EXPECT_EQ(machine.controller.connect(), IoStatus::ok);
    run(20);
    EXPECT_EQ(haptics.load_firmware(host::audio_processor_firmware()), IoStatus::ok);
    EXPECT_EQ(haptics.load_waveform(0, host::tap_waveform(150, 2)), IoStatus::ok);
    EXPECT_EQ(haptics.load_waveform(1, host::tap_waveform(150, 15)), IoStatus::ok);
  }

  void run(u32 milliseconds) { machine.session.run_for(milliseconds * soc::kMillisecond); }
  bool has_answers(const host::HubService& service, u64 count) {
    return machine.session.run_until([&] { return service.answers.size() >= count; }, 10 * soc::kSecond);
  }

  // Sends a power request without waiting for the answer, like all following functions.
  void power(u32 chain, u32 state) {
    const ClientPowerRequest request{.chain = chain, .state = state, .parameter = 3};
    audio.send(kPowerRequest, bytes_of(request));
  }
  void tap(u32 asset = 0) {
    const PlayAssetRequest request{.gains = {1 << 16, 0}, .assets = {asset, kNoAsset}};
    taps.send(kPlayAsset, bytes_of(request));
  }
  // Replaces a waveform, possibly while it is being played.
  void load(u16 asset) {
    const host::HubMessageData packet = host::waveform_packet(asset, host::tap_waveform(150, 6));
    const u32 words[] = {'bhap', kLoadAssetProperty, static_cast<u32>(packet.size())};
    audio.send(kNodeCommand, host::node_command(NodeCommand::set_property, words, packet));
  }
  void configure(u32 period) {
    const ExposureConfiguration wanted{.period = period, .duration = 100};
    exposure.send(kSetProperty, host::join(bytes_of(u32{kExposureConfiguration}), bytes_of(wanted)));
  }

  Booted machine;
  soc::Microphone& microphone = machine.board.microphone;
  host::HubHaptics haptics{machine.driver};
  host::HubService& audio = machine.driver.service("bev-audio");
  host::HubService& taps = machine.driver.service("bev-haptics-manager");
  host::HubService& exposure = machine.driver.service("bev-envsense");
};

TEST_F(ManyRequests, ToAllServicesAreAnsweredInOrder) {
  constexpr u32 kGet = 10, kTag = 48;
  constexpr u16 kQuestions = 200;
  using Place = std::pair<u32, u32>;  // endpoint, and service on that endpoint
  std::map<Place, std::vector<u16>> asked, answered;
  std::map<Place, host::HubAnswer> right;
  std::map<Place, host::HubService*> services;
  for (const auto& [place, service] : machine.driver.services()) {
    services[place] = &machine.driver.service(service.name);
    right[place] = services[place]->command(kGet, bytes_of(kTag));
  }
  EXPECT_GE(services.size(), 26u);
  u32 last = 0;
  for (const auto& [place, service] : services) {
    if (std::exchange(last, place.first) == place.first) continue;
    host::LinkEndpoint& link = machine.driver.link(place.first);
    link.on_record = [&answered, number = link.number, inner = link.on_record](const RingRecord& record) {
      for (PacketReader packets(record.payload); const auto packet = packets.next();)
        if (packet->category == PacketCategory::response)
          answered[{number, record.interface}].push_back(packet->sequence);
      inner(record);
    };
  }
  for (u16 i = 0; i < kQuestions; ++i)
    for (const auto& [place, service] : services) asked[place].push_back(service->send(kGet, bytes_of(kTag)));
  run(1000);
  for (const auto& [place, service] : services)
    for (const auto& [tag, answer] : service->answers) {
      ASSERT_EQ(answer.status, right[place].status) << service->name;
      ASSERT_EQ(answer.data, right[place].data) << service->name;
    }
  EXPECT_EQ(answered, asked);
}

// The host's ring has space for only a part of the answers.
TEST_F(ManyRequests, AreAnsweredEvenIfTheHostReadsLate) {
  constexpr u32 kGet = 10, kVersion = 20, kQuestions = 240;
  host::HubService& application = machine.driver.service("HMXApp");
  const auto is_it = [&](const auto& entry) { return entry.second.name == application.name; };
  const auto& services = machine.driver.services();
  host::LinkEndpoint& link = machine.driver.link(std::ranges::find_if(services, is_it)->first.first);
  const host::HubAnswer right = application.command(kGet, bytes_of(kVersion));
  link.enable_reading(false);
  for (u32 i = 0; i < kQuestions; ++i) application.send(kGet, bytes_of(kVersion));
  run(500);
  EXPECT_TRUE(application.answers.empty());
  link.enable_reading(true);
  ASSERT_TRUE(has_answers(application, kQuestions)) << application.answers.size();
  for (const auto& [tag, answer] : application.answers) ASSERT_EQ(answer.data, right.data);
}

TEST_F(ManyRequests, ForHapticTapsAreAllAnswered) {
  for (int i = 0; i < 20; ++i) tap();
  ASSERT_TRUE(has_answers(taps, 20));
  run(500);
  EXPECT_GE(machine.board.motor.pulses.size(), 1u);
  EXPECT_EQ(haptics.power('idle'), IoStatus::ok);
}

TEST_F(ManyRequests, LastSoundExposureConfigurationReplacesEarlierOnes) {
  tap();
  for (u32 i = 1; i <= 16; ++i) configure(1000 * i);
  ASSERT_TRUE(has_answers(exposure, 16));
  for (const auto& [tag, answer] : exposure.answers) EXPECT_EQ(answer.status, IoStatus::ok);
  const host::HubMessageData configuration = exposure.get(kExposureConfiguration).data;
  EXPECT_EQ(Reader(configuration).read<ExposureConfiguration>().period, 16'000u);
}

TEST_F(ManyRequests, CanStartLoudnessMeasuringDuringAHapticTap) {
  tap(1);
  configure(500);
  exposure.send(kStartMeasuring);
  ASSERT_TRUE(has_answers(exposure, 2));
  for (const auto& [tag, answer] : exposure.answers) EXPECT_EQ(answer.status, IoStatus::ok);
  run(2000);
  EXPECT_GE(exposure.reports.size(), 2u);
  ASSERT_EQ(exposure.command(kStopMeasuring).status, IoStatus::ok);
  EXPECT_EQ(microphone.clock_frequency(), 0u);
}

TEST_F(ManyRequests, LeaveTheMicrophoneInTheLastRequestedState) {
  for (int i = 0; i < 12; ++i) power('lpai', kStates[i % 2 * 2]);
  run(300);
  EXPECT_NE(microphone.clock_frequency(), 0u);
  for (int i = 0; i < 13; ++i) power('lpai', kStates[i % 2 * 2]);
  run(300);
  EXPECT_EQ(microphone.clock_frequency(), 0u);
  ASSERT_TRUE(has_answers(audio, 25));
  for (const auto& [tag, answer] : audio.answers) EXPECT_EQ(answer.status, IoStatus::ok);
}

TEST_F(ManyRequests, CanStartAllMicrophoneClientsAtOnce) {
  configure(500);
  exposure.send(kStartMeasuring);
  power('lpai', 'runn');
  power('lgai', 'runn');
  run(2000);
  for (const auto& [tag, answer] : audio.answers) EXPECT_EQ(answer.status, IoStatus::ok);
  EXPECT_GE(exposure.reports.size(), 2u);
  host::HubAudio listener(machine.driver);
  EXPECT_GT(Reader(listener.property('mbx0', 110).data).read<u32>(), 32'000u);
  for (const u32 chain : {'lpai', 'lgai'}) EXPECT_EQ(listener.power(chain, 'idle'), IoStatus::ok);
  EXPECT_EQ(exposure.command(kStopMeasuring).status, IoStatus::ok);
  EXPECT_EQ(microphone.clock_frequency(), 0u);
}

// After random requests, all services have answered, can be switched off, and work again.
TEST_F(ManyRequests, ServicesStillWorkAfterRandomRequests) {
  std::mt19937 random(1);
  const auto pick = [&](u32 count) { return static_cast<u32>(random() % count); };
  host::HubService* const services[] = {&audio, &taps, &exposure};
  for (int round = 0; round < 30; ++round) {
    u64 sent[3] = {};
    for (u32 left = 1 + pick(40); left; --left) {
      const u32 what = pick(9);
      switch (what) {
        case 0: power(std::array{'lpai', 'lai ', 'lgai'}[pick(3)], kStates[pick(3)]); break;
        case 1: power('aohp', kStates[pick(2)]); break;
        case 2:
          audio.send(kHapticRequest, bytes_of(ClientPlayHapticRequest{.chain = 'aohp', .count = 1}));
          break;
        case 3: tap(pick(2)); break;
        case 4: taps.send(kGetProperty, bytes_of(u32{kAmplifiers})); break;
        case 5: configure(200 + pick(1000)); break;
        case 6: exposure.send(pick(2) ? kStartMeasuring : kStopMeasuring); break;
        case 7: exposure.send(kGetProperty, bytes_of(u32{kExposureState})); break;
        case 8: load(static_cast<u16>(pick(2))); break;
      }
      ++sent[what < 3 || what == 8 ? 0 : what < 5 ? 1 : 2];
    }
    for (int i = 0; i < 3; ++i)
      ASSERT_TRUE(has_answers(*services[i], sent[i])) << services[i]->name << " in round " << round;
    for (host::HubService* const service : services) service->answers.clear(), service->reports.clear();
    run(pick(100));
  }
  EXPECT_EQ(exposure.command(kStopMeasuring).status, IoStatus::ok);
  for (const u32 chain : {'lpai', 'lai ', 'lgai', 'aohp'}) {
    power(chain, 'idle');
    ASSERT_TRUE(has_answers(audio, 1));
    EXPECT_EQ(std::exchange(audio.answers, {}).begin()->second.status, IoStatus::ok);
  }
  run(200);
  EXPECT_EQ(microphone.clock_frequency(), 0u);
  machine.board.motor.pulses.clear();
  tap();
  run(200);
  EXPECT_EQ(machine.board.motor.pulses.size(), 1u);

  ASSERT_TRUE(machine.session.refresh_reports());
  const auto used = machine.session.io_reports.channel("KQSTKU")->elements;
  const auto stacks = machine.session.io_reports.channel("KQSTKA")->elements;
  for (u64 i = 0; i < stacks.size(); ++i)
    EXPECT_LE(used[i].value, stacks[i].value * 3 / 4) << "of the stack of " << stacks[i].name;
}
}  // namespace
