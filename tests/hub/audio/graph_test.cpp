// needs: images/hubfw
// Nodes and chains of the audio service: their properties, and switching them manually for diagnosis.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/audio.h"
#include "host/hub/machine.h"
#include "hub/audio/graph/state.h"
#include "hub/motion/gesture/protocol.h"

namespace {
struct Shown {
  u32 id;
  u64 size;
};
// The properties of each class of nodes, as {number, size in bytes}; class 0 lists the properties of all nodes.
const std::multimap<u32, std::vector<Shown>> kShown = {
    {0, {{0, 4}, {1, 4}, {2, 4}, {3, 4}, {10, 4}, {11, 4}, {12, 4}, {99'999, 4}}},
    {'FWAt', {{200, 4}, {201, 4}, {202, 4}, {203, 4}}},
    {'krov', {{204, 4}, {205, 4}}},
    {'datr', {{200, 60}, {201, 12}}},
    {'gRMn', {{200, 4}, {202, 4}, {203, 4}}},
    {'l92 ',
     {{200, 4},
      {201, 4},
      {202, 4},
      {203, 4},
      {204, 4},
      {300, 592},
      {301, 4},
      {302, 4},
      {303, 4},
      {304, 20},
      {305, 12},
      {306, 20},
      {307, 12},
      {308, 10}}},
    {'amp ', {{200, 4}, {201, 4}, {209, 28}}},
    {'grio', {{300, 4}, {301, 4}, {302, 4}, {303, 4}}},
    {'AatM', {{200, 4}, {202, 4}, {203, 4}, {204, 4}, {207, 84}}},
    {'pdm2',
     {{200, 631},
      {201, 8},
      {202, 4},
      {203, 4},
      {205, 4},
      {206, 24},
      {207, 24},
      {208, 24},
      {209, 24},
      {210, 496}}},
    {'io  ', {{200, 4}, {201, 16}, {202, 4}, {203, 4}}},
    {'mbox', {{200, 4}, {201, 4}, {300, 4}}},
    {'call', {{200, 4}, {201, 4}, {202, 4}}},
    {'dosm', {{300, 4}, {301, 16}, {302, 16}, {400, 4}, {401, 4}, {402, 4}, {403, 4}, {404, 16}}},
    {'logi', {{300, 4}, {301, 16}, {302, 16}, {400, 4}}},
    {'lpai', {{300, 4}, {301, 16}, {302, 16}}},
};
const std::vector<Shown> kShownByAudioNodes = {{100, 4},  {101, 4}, {102, 4},  {103, 4}, {106, 16},
                                               {107, 16}, {108, 4}, {109, 4},  {110, 4}, {111, 4},
                                               {112, 4},  {113, 4}, {114, 44}, {115, 4}, {116, 4}};
const std::vector<Shown> kShownByChains = {{200, 4}, {201, 4}, {202, 48}};

enum Property : u32 {
  kAttachable = 2,
  kState = 100,
  kRequestedState,
  kSinks = 104,
  kSources,
  kOutputFormat,
  kPasses = 108,
  kPowered = 111,
  kRunning,
  kEnabled,
  kClients,
  kDropped,
  kHeld,
};

struct AudioGraph : testing::Test {
  struct Booted : host::HubMachine {
    Booted() {
      session.boot();
      driver.start();
    }
  };

  host::HubAnswer get(u32 node, u32 property, u32 room = 1000) {
    return audio.property(node, property, sizeof(u32) + room);
  }
  u32 number(u32 node, u32 property) { return Reader(audio.property(node, property).data).read<u32>(); }
  template <typename T>
  IoStatus set(u32 node, u32 property, const T& value) {
    return audio.set(node, property, value);
  }
  IoStatus attach(u32 node, u32 client, NodeCommand how = NodeCommand::attach) {
    return audio.command(how, std::array{node, client}).status;
  }
  std::vector<u32> states(std::initializer_list<u32> nodes) {
    std::vector<u32> all;
    for (const u32 node : nodes) all.push_back(number(node, kState));
    return all;
  }
  static std::vector<u32> words_of(const host::HubAnswer& answer) {
    std::vector<u32> words;
    for (Reader reader(answer.data); reader.remaining() >= sizeof(u32);) words.push_back(reader.read<u32>());
    return words;
  }

  Booted machine;
  host::HubAudio audio{machine.driver};
};

TEST_F(AudioGraph, HostCanReadThePropertiesOfEveryNode) {
  const auto expect = [&](u32 node, const std::vector<Shown>& shown) {
    for (const auto& [id, size] : shown) {
      const host::HubAnswer answer = get(node, id);
      EXPECT_EQ(answer.status, IoStatus::ok) << FourCharacterText(node).text << " " << id;
      EXPECT_EQ(answer.data.size(), size) << FourCharacterText(node).text << " " << id;
    }
  };
  const std::vector<u32> chains = words_of(machine.driver.service("bev-audio").get(kClientManagerList));
  ASSERT_EQ(chains.size(), 11u);
  const std::vector<u32> kinds_without_power = {'FWAt', 'datr', 'gRMn', 'l92 ', 'edt '};
  for (u32 index = 0; index < 35; ++index) {
    const u32 node = Reader(audio.command(NodeCommand::identify, std::array{index}).data).read<u32>();
    const u32 kind = number(node, 1);
    expect(node, kShown.find(0)->second);
    if (const auto own = kShown.find(kind); own != kShown.end()) expect(node, own->second);
    if (std::ranges::find(chains.begin() + 1, chains.end(), node) != chains.end()) {
      expect(node, kShownByChains);
      const std::vector<u32> nodes = words_of(get(node, kChainNodes));
      EXPECT_EQ(nodes.size(), nodes.at(0) + 1);
    } else if (std::ranges::find(kinds_without_power, kind) == kinds_without_power.end()) {
      expect(node, kShownByAudioNodes);
      EXPECT_EQ(words_of(get(node, kSinks)).size(), number(node, 102));
      EXPECT_EQ(words_of(get(node, kSources)).size(), number(node, 103));
    }
  }
  EXPECT_EQ(words_of(get('lpai', kChainNodes)), (std::vector<u32>{3, 'in0 ', 'pdm0', 'mbx0'}));
  EXPECT_EQ(words_of(get('in0 ', kSinks)), (std::vector<u32>{'mbx0', 'sen0', 'vt0 ', 'prov'}));
  EXPECT_EQ(words_of(get('in0 ', kOutputFormat)), (std::vector<u32>{'PCML', 16'000, 1, 2}));
  EXPECT_EQ(words_of(get('krov', kOutputFormat)), std::vector<u32>(4)) << "it processes no samples";
  EXPECT_EQ(get('in0 ', kClients, 44).status, IoStatus::no_space);
  EXPECT_EQ(get('in0 ', kOutputFormat, 12).status, IoStatus::bad_argument);
}

TEST_F(AudioGraph, TheServiceReportsItsVersionAndName) {
  host::HubService& service = machine.driver.service("bev-audio");
  const auto text = [&](u32 key) {
    const host::HubMessageData data = service.get(key).data;
    return std::string(reinterpret_cast<const char*>(data.data()));
  };
  EXPECT_EQ(text(kFirmwareVersion), "1.0");
  EXPECT_TRUE(text(kFirmwareBuildInfo).starts_with("hubfw 1.0.0 "));
  const u32 own_name = 'mine';
  EXPECT_EQ(service.set(kPlatformName, own_name), IoStatus::ok);
  EXPECT_EQ(service.get(kPlatformName).data.size(), sizeof own_name);
  EXPECT_EQ(service.set(kPlatformName, u16{0}), IoStatus::bad_argument);
  EXPECT_EQ(service.set(kNodeIndexInfo, own_name), IoStatus::not_writable);
  EXPECT_EQ(service.set(kRegisterExposureListener, std::array<u64, 2>{0x1000, 0}), IoStatus::not_writable)
      << "an address from outside";
  for (const u32 code : {33, 34, 36})
    EXPECT_EQ(service.command(code, bytes_of(own_name)).status, IoStatus::unsupported);
  EXPECT_EQ(audio.command(NodeCommand::debug, {}).status, IoStatus::bad_argument);
}

TEST_F(AudioGraph, LogsWhyRequestsThatAreTooShortAreRefused) {
  host::HubService& service = machine.driver.service("bev-audio");
  const host::HubMessageData too_short(sizeof(ClientPowerRequest) - 1);
  for (const u32 code : {kPowerRequest, kHapticRequest})
    EXPECT_EQ(service.command(code, too_short).status, IoStatus::bad_argument);
  EXPECT_EQ(audio.command(NodeCommand::identify, {}).status, IoStatus::bad_argument);
  machine.session.run_for(soc::kMillisecond);
  for (const char* reason : {"ClientPowerRequest", "ClientPlayHapticRequest", "identify()"})
    EXPECT_TRUE(machine.session.syslog.has_line(reason)) << reason;
}

TEST_F(AudioGraph, LogsWhyNodesRefuseAValue) {
  const std::array<u32, 4> format{'PCML', 8000, 1, 2};
  EXPECT_EQ(set('sen0', kOutputFormat, format[0]), IoStatus::ok);
  EXPECT_EQ(set('sen0', kOutputFormat, format), IoStatus::bad_argument) << "it has become shorter";
  EXPECT_EQ(set('sen0', kRunning, 1), IoStatus::not_permitted) << "without power";
  for (const u32 chain : {'lpai', 'aohp'})
    EXPECT_EQ(audio.power(chain, 'none'), IoStatus::not_permitted) << "there is no such state";
  machine.session.run_for(soc::kMillisecond);
  for (const char* reason :
       {"dataSize(16) > size(4)", "AudioNode::_stateTransistion('runn') <sen0, state: idle> failed: 0x",
        "cond \"abs(curSt.ord() - reqSt.ord()) <= 1\" fail, "})
    EXPECT_TRUE(machine.session.syslog.has_line(reason)) << reason;
}

TEST_F(AudioGraph, AcceptsWritesOnlyToWritableProperties) {
  const std::array<u32, 4> format{'PCML', 8000, 1, 2};
  const std::array<u32, 3> half{'PCML', 8000, 1};
  EXPECT_EQ(set('prov', kOutputFormat, format), IoStatus::ok);
  EXPECT_EQ(set('prov', kOutputFormat, half), IoStatus::ok);
  EXPECT_EQ(get('prov', kOutputFormat).data.size(), 12u);
  EXPECT_EQ(set('prov', kOutputFormat, format), IoStatus::bad_argument) << "it has become shorter";
  EXPECT_EQ(set('prov', kRequestedState, 'runn'), IoStatus::bad_argument);
  EXPECT_EQ(set('prov', kState, 'runn'), IoStatus::not_permitted);
  EXPECT_EQ(set('prov', kEnabled, 1), IoStatus::ok);
  EXPECT_EQ(number('prov', kEnabled), 1u);

  // `kOwn` is the first of the host's custom properties. `kFree` is the number of free slots for them; a node allocates
  // ten slots at a time.
  constexpr u32 kOwn = 500, kFree = 12;
  for (u32 i = 0; i < 11; ++i) EXPECT_EQ(set('edtC', kOwn + i, i), IoStatus::ok);
  EXPECT_EQ(number('edtC', kOwn + 3), 3u);
  EXPECT_EQ(number('edtC', kFree), 9u);

  EXPECT_EQ(set('in0 ', kAttachable, 0), IoStatus::ok);
  EXPECT_EQ(attach('in0 ', 7), IoStatus::not_permitted);
}

// A developer can hold a node in a state to inspect its hardware.
TEST_F(AudioGraph, HostCanForceANodeToStayInAPowerState) {
  EXPECT_EQ(set('in0 ', kHeld, 'pwrd'), IoStatus::bad_argument);
  ASSERT_EQ(attach('in0 ', 7), IoStatus::ok);
  ASSERT_EQ(set('in0 ', kHeld, 'pwrd'), IoStatus::ok);
  EXPECT_EQ(number('in0 ', kHeld), 1u);
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  EXPECT_EQ(states({'pdm0', 'in0 ', 'mbx0'}), (std::vector<u32>{'runn', 'pwrd', 'runn'}));
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_TRUE(audio.sounds.empty());
  ASSERT_EQ(attach('in0 ', 7, NodeCommand::detach), IoStatus::ok);
  EXPECT_EQ(states({'in0 '}), (std::vector<u32>{'runn'}));
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_FALSE(audio.sounds.empty());
}

// The pump, `in0 `, reads the microphone's samples and passes them to the nodes behind it. Those that do not run drop
// the samples.
TEST_F(AudioGraph, StartingTheMicrophoneInputStartsConnectedNodes) {
  EXPECT_EQ(set('in0 ', kRunning, 1), IoStatus::not_permitted) << "without power";
  machine.board.microphone.is_stuck = true;
  ASSERT_EQ(set('in0 ', kPowered, 1), IoStatus::ok);
  EXPECT_NE(set('in0 ', kRunning, 1), IoStatus::ok);
  EXPECT_EQ(states({'pdm0', 'in0 ', 'mbx0'}), (std::vector<u32>{'pwrd', 'pwrd', 'pwrd'}));
  machine.board.microphone.is_stuck = false;
  ASSERT_EQ(set('in0 ', kRunning, 1), IoStatus::ok);
  EXPECT_EQ(states({'pdm0', 'in0 ', 'mbx0', 'sen0', 'vt0 ', 'prov'}), std::vector<u32>(6, 'runn'));
  EXPECT_EQ(set('in0 ', kPowered, 0), IoStatus::not_permitted) << "while it runs";
  ASSERT_EQ(set('vt0 ', kRunning, 0), IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_NEAR(number('vt0 ', kDropped), 640, 10) << "bytes at once";
  EXPECT_EQ(number('sen0', kDropped), 0u);
  EXPECT_TRUE(audio.sounds.empty()) << "the host's chain does not listen";
  ASSERT_EQ(set('in0 ', kRunning, 0), IoStatus::ok);
  ASSERT_EQ(set('in0 ', kPowered, 0), IoStatus::ok);
  EXPECT_EQ(states({'pdm0', 'in0 ', 'mbx0', 'sen0', 'vt0 ', 'prov'}), std::vector<u32>(6, 'idle'));
  EXPECT_EQ(machine.board.microphone.clock_frequency(), 0u);
}

TEST_F(AudioGraph, HostCanStartStopAndResetANodeChain) {
  EXPECT_EQ(set('lpai', kRunning, 1), IoStatus::not_ready);
  ASSERT_EQ(set('lpai', kPowered, 1), IoStatus::ok);
  ASSERT_EQ(set('lpai', kRunning, 1), IoStatus::ok);
  EXPECT_EQ(states({'pdm0', 'in0 ', 'mbx0'}), std::vector<u32>(3, 'runn'));
  EXPECT_EQ(set('lpai', kPowered, 0), IoStatus::busy);
  ASSERT_EQ(set('lpai', kRunning, 0), IoStatus::ok);
  ASSERT_EQ(set('lpai', kPowered, 0), IoStatus::ok);
  EXPECT_EQ(states({'pdm0', 'in0 ', 'mbx0'}), std::vector<u32>(3, 'idle'));

  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  ASSERT_EQ(audio.power('lai ', 'runn'), IoStatus::ok);
  EXPECT_EQ(set('lpai', kChainState, 'runn'), IoStatus::not_permitted);
  ASSERT_EQ(set('lpai', kChainState, 'idle'), IoStatus::ok);
  EXPECT_EQ(machine.board.microphone.clock_frequency(), 0u);
  ASSERT_EQ(audio.power('lai ', 'runn'), IoStatus::ok) << "its nodes come back";
  EXPECT_EQ(states({'pdm0', 'in0 ', 'vt0 '}), std::vector<u32>(3, 'runn'));
  ASSERT_EQ(audio.power('lai ', 'idle'), IoStatus::ok);
  EXPECT_EQ(machine.board.microphone.clock_frequency(), 0u);
}

// A node can run while the hardware on which it depends is off.
TEST_F(AudioGraph, HostCanStartTheOutputWithoutTheAudioProcessor) {
  ASSERT_EQ(set('shim', kPowered, 1), IoStatus::ok);
  EXPECT_EQ(set('shim', kRunning, 1), IoStatus::ok);
  EXPECT_EQ(states({'shim', 'krov'}), (std::vector<u32>{'runn', 'idle'}));
}
TEST_F(AudioGraph, HostCanResetTheMicrophoneWhileItRecords) {
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  ASSERT_EQ(set('pdm0', kState, 'idle'), IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(states({'pdm0', 'in0 '}), (std::vector<u32>{'idle', 'runn'}));
  EXPECT_TRUE(audio.sounds.empty());
  ASSERT_EQ(audio.power('lpai', 'runn'), IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_FALSE(audio.sounds.empty());
}

struct RaisedWrist : AudioGraph {
  RaisedWrist() {
    constexpr u32 kMayListen = 202, kListens = 203;
    machine.board.start_movements({{soc::Wrist::lowered, 1},
                                   {soc::Wrist::still, 3},
                                   {soc::Wrist::raised, 0.8},
                                   {soc::Wrist::still, 20}});
    EXPECT_EQ(set('in0 ', kListens, 1), IoStatus::unsupported);
    EXPECT_EQ(set('in0 ', kMayListen, 1), IoStatus::ok);
    EXPECT_EQ(set('in0 ', kListens, 1), IoStatus::ok);
    const GestureControlCommand may_wake{.control = GestureControlCommand::kAllowHostWake, .option = 1};
    EXPECT_EQ(machine.driver.service("gesture").command(kGestureCommandCode, bytes_of(may_wake)).status,
              IoStatus::ok);
    machine.session.run_for(3 * soc::kSecond);
    EXPECT_TRUE(audio.wakes.empty());
  }
};

TEST_F(RaisedWrist, StartsRecordingFromTheMicrophone) {
  ASSERT_TRUE(machine.session.run_until([&] { return !audio.wakes.empty(); }, 3 * soc::kSecond));
  EXPECT_EQ(audio.wakes[0].source, 'in0 ');
  EXPECT_EQ(audio.wakes[0].kind, AudioPacketKind::wake);
  EXPECT_EQ(states({'pdm0', 'in0 ', 'mbx0'}), std::vector<u32>(3, 'runn'));
}

TEST_F(RaisedWrist, IsReportedOnceTheSleepingHostWakes) {
  machine.driver.stop();
  machine.session.run_for(3 * soc::kSecond);
  EXPECT_TRUE(audio.wakes.empty());
  machine.driver.start();
  machine.session.run_for(10 * soc::kMillisecond);
  ASSERT_FALSE(audio.wakes.empty());
  EXPECT_EQ(audio.wakes[0].source, 'in0 ');
}

// The boot argument helps to diagnose the rest of the image without audio.
TEST(AudioBootArgument, DisablesAllAudioNodes) {
  constexpr u32 kKeepsAudioOff = 1u << 31;
  host::HubMachine machine;
  machine.session.image.patches().set('adbg', kKeepsAudioOff);
  machine.session.boot();
  machine.driver.start();
  host::HubAudio audio(machine.driver);
  const auto state = [&](u32 node, u32 property) {
    return Reader(audio.property(node, property).data).read<u32>();
  };
  EXPECT_EQ(state('pdm0', kState), 'zomb');
  EXPECT_EQ(audio.set('pdm0', kPowered, 1), IoStatus::offline);
  EXPECT_EQ(audio.power('lpai', 'runn'), IoStatus::not_permitted);
  EXPECT_EQ(state('lpai', kChainState), 'idle');
  EXPECT_EQ(machine.board.microphone.clock_frequency(), 0u);
}
}  // namespace
