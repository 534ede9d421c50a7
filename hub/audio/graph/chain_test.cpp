// needs: hub/native hub/audio/microphone/exposure_chain.cpp
#include "hub/audio/graph/chain.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "hub/audio/graph/switched_node.h"
#include "hub/audio/service.h"
#include "hub/framework/profile/profiler.h"

IoStatus registerForWakeHint() { return IoStatus::ok; }
void schedule_audio_node_retry() {}
Profiler* HMX_profiler_get(u32) { return nullptr; }
void HMX_profile_event11(Profiler*, u32, u32, u32, u32, u32, u32) {}

namespace {
// Simulates failures of the hardware: from step `first_failure` on, counted over all nodes, the next `failures` steps
// fail.
u32 steps, first_failure, failures;
std::function<void()> meanwhile;  // called while the hardware is busy

struct PlayedNode final : AudioNode {
  IoStatus perform_state_change(AudioState from, AudioState to) override {
    EXPECT_EQ(next_state_towards(from, to), to) << "more than one step at once";
    if (meanwhile) std::exchange(meanwhile, nullptr)();
    return steps++ - first_failure < failures ? IoStatus::io_error : IoStatus::ok;
  }
};
constinit PlayedNode microphone, pump, mailbox, trigger;

std::vector<bool> switched;
u32 refusals;
struct PlayedSwitch final : SwitchedNode {
  constexpr PlayedSwitch() : SwitchedNode(AudioState::pre_warm1) {}
  IoStatus enable(bool on) override {
    switched.push_back(on);
    return refusals && refusals-- ? IoStatus::io_error : IoStatus::ok;
  }
};
constinit PlayedSwitch provider;
}  // namespace
AUDIO_NODE(pdm0, microphone);
AUDIO_NODE(in0, pump);
AUDIO_NODE(mbx0, mailbox);
AUDIO_NODE(vt0, trigger);
AUDIO_NODE(prov, provider);

namespace {
constexpr u32 kNever = 1'000'000;
const std::array<PlayedNode*, 4> nodes = {&microphone, &pump, &mailbox, &trigger};

AudioChain& chain(const AudioNodeBase* node) {
  return const_cast<AudioChain&>(static_cast<const AudioChain&>(*node));
}

struct AudioChains : testing::Test {
  AudioChains() {
    static RunLoop unused;
    AudioNodeBase::link_nodes_to_table();
    EXPECT_EQ(kAllAudioNodes.forEach([](AudioNodeBase& node) {
      const IoStatus status = node.init(unused);
      node.start();
      return status;
    }),
              IoStatus::ok);
    fail(kNever, 0);
  }
  static void fail(u32 first, u32 count) {
    steps = 0;
    first_failure = first;
    failures = count;
  }

  // Checks that no node is below the state that its chains have reached. If `is_exact`, all nodes except the trigger
  // must be in exactly that state.
  void expect_consistent(bool is_exact) {
    for (const PlayedNode* node : nodes) {
      const AudioState wanted =
          node == &trigger ? listening.state() : std::max(host.state(), listening.state());
      EXPECT_GE(node->state(), wanted);
      if (is_exact && node != &trigger) {
        EXPECT_EQ(node->state(), wanted);
      }
    }
  }

  AudioChain &host = chain(audio_nodes::lpai), &listening = chain(audio_nodes::lai);
};

TEST_F(AudioChains, SharedNodesTakeTheHighestRequestedState) {
  const auto states = [] {
    std::string text;
    for (const PlayedNode* node : nodes) text += FourCharacterText(state_code(node->state())).text;
    return text;
  };
  EXPECT_EQ(host.request_state(AudioState::powered), IoStatus::ok);
  EXPECT_EQ(states(), "pwrdpwrdpwrdidle");
  EXPECT_EQ(listening.request_state(AudioState::running), IoStatus::ok);
  EXPECT_EQ(host.request_state(AudioState::idle), IoStatus::ok);
  EXPECT_EQ(states(), "runnrunnrunnrunn");
  EXPECT_EQ(listening.request_state(AudioState::idle), IoStatus::ok);
  EXPECT_EQ(states(), "idleidleidleidle");
}

TEST_F(AudioChains, ChangeTheirNodesByOneStepAtATime) {
  constexpr u32 kHost = client_number_of_chain(AudioNodeId::lpai),
                kStranger = client_number_of_chain(AudioNodeId::aph);
  const struct {
    u32 client;
    AudioState requested;
    IoStatus expected;
  } cases[] = {{kHost, AudioState::pre_warm1, IoStatus::not_permitted},
               {kHost, AudioState::init, IoStatus::bad_argument},
               {kStranger, AudioState::pre_warm0, IoStatus::no_mapping},
               {kHost, AudioState::pre_warm0, IoStatus::ok},
               {kHost, AudioState::idle, IoStatus::ok}};
  for (const auto& [client, requested, expected] : cases)
    EXPECT_EQ(microphone.requestStateChange(client, requested), expected) << state_code(requested);
  EXPECT_EQ(microphone.stop(), IoStatus::ok);
  EXPECT_EQ(host.request_state(AudioState::running), IoStatus::not_permitted);
  microphone.start();
}

TEST_F(AudioChains, RefuseStatesTheyCannotReach) {
  EXPECT_EQ(chain(audio_nodes::dos0).request_state(AudioState::running), IoStatus::no_device);
  EXPECT_EQ(host.request_state(AudioState::init), IoStatus::bad_argument);
}

TEST_F(AudioChains, RejectStartsWhileSharedNodesChangeState) {
  EXPECT_EQ(listening.request_state(AudioState::pre_warm0), IoStatus::ok);
  meanwhile = [&] {
    EXPECT_EQ(host.request_state(AudioState::idle), IoStatus::busy);
    EXPECT_EQ(listening.request_state(AudioState::running), IoStatus::busy);
    EXPECT_EQ(listening.request_state(AudioState::idle), IoStatus::ok);
  };
  EXPECT_EQ(host.request_state(AudioState::running), IoStatus::ok);
  EXPECT_EQ(microphone.state(), AudioState::running);
  EXPECT_EQ(trigger.state(), AudioState::idle);
  EXPECT_EQ(host.request_state(AudioState::idle), IoStatus::ok);
  for (const PlayedNode* node : nodes) EXPECT_EQ(node->state(), AudioState::idle);
}

TEST_F(AudioChains, LeaveNodesWithAnOverriddenStateUnchanged) {
  EXPECT_EQ(pump.applyStateOverride('test', AudioState::running), IoStatus::bad_argument);
  ASSERT_EQ(pump.attach('test'), IoStatus::ok);
  EXPECT_EQ(pump.applyStateOverride('host', AudioState::running), IoStatus::bad_argument);
  meanwhile = [] { EXPECT_EQ(pump.releaseStateOverride('test'), IoStatus::busy); };
  ASSERT_EQ(pump.applyStateOverride('test', AudioState::powered), IoStatus::ok);
  for (const AudioState wanted : {AudioState::running, AudioState::idle, AudioState::running}) {
    EXPECT_EQ(host.request_state(wanted), IoStatus::ok);
    EXPECT_EQ(microphone.state(), wanted);
    EXPECT_EQ(pump.state(), AudioState::powered);
  }
  fail(0, 1);
  EXPECT_EQ(pump.releaseStateOverride('test'), IoStatus::io_error);
  EXPECT_EQ(pump.state(), AudioState::powered);
  EXPECT_EQ(pump.detach('test'), IoStatus::ok) << "releases it";
  EXPECT_EQ(pump.state(), AudioState::running);
  EXPECT_EQ(host.request_state(AudioState::idle), IoStatus::ok);
  EXPECT_EQ(pump.state(), AudioState::idle);
}

TEST_F(AudioChains, ForcedResetStopsNodesThatOtherChainsStillUse) {
  ASSERT_EQ(host.setProperty32(kPreWarmed, 1), IoStatus::ok);
  EXPECT_EQ(host.forceResetNodes(), IoStatus::ok);
  for (const PlayedNode* node : nodes) EXPECT_EQ(node->state(), AudioState::idle);
  u32 is_powered = 1;
  EXPECT_EQ(host.getProperty32(kPreWarmed, is_powered), IoStatus::ok);
  EXPECT_EQ(is_powered, 0u);
  for (AudioChain* const one : {&host, &listening})
    ASSERT_EQ(one->request_state(AudioState::running), IoStatus::ok);
  EXPECT_EQ(host.forceResetNodes(), IoStatus::ok);
  for (const PlayedNode* node : {&microphone, &pump, &mailbox}) EXPECT_EQ(node->state(), AudioState::idle);
  for (const AudioState wanted : {AudioState::idle, AudioState::running, AudioState::idle}) {
    EXPECT_EQ(listening.request_state(wanted), IoStatus::ok);
    for (const PlayedNode* node : nodes) EXPECT_EQ(node->state(), wanted);
  }
}

TEST_F(AudioChains, SwitchTheHardwareOnlyWhenItsPowerMustChange) {
  using enum AudioState;
  const struct {
    AudioState wanted;
    u32 refusals;
    std::vector<bool> switched;
  } requests[] = {{pre_warm0, 0, {}},
                  {powered, 0, {true}},
                  {running, 0, {}},
                  {pre_warm1, 0, {}},
                  {idle, 0, {false}},
                  {running, 1, {true, false}},
                  {running, 2, {true, false, false}},
                  {running, 0, {true}},
                  {pre_warm0, 1, {false}},
                  {running, 0, {true}},
                  {idle, 1, {false, false}}};
  for (const auto& [wanted, count, expected] : requests) {
    SCOPED_TRACE(testing::Message() << FourCharacterText(state_code(wanted)).text << ", " << count
                                    << " refusals");
    switched.clear();
    refusals = count;
    EXPECT_EQ(chain(audio_nodes::aprv).request_state(wanted), count ? IoStatus::io_error : IoStatus::ok);
    EXPECT_EQ(switched, expected);
  }
}

// Repeats the requests for each step of the hardware. Each time, only this step fails, or three steps from this one on,
// or all of them. The chains must always report their real state, and work again when the hardware works again.
TEST_F(AudioChains, RecoverFromEveryFailure) {
  struct Request {
    AudioChain& chain;
    AudioState state;
  };
  const Request requests[] = {{host, AudioState::running},      {listening, AudioState::pre_warm0},
                              {listening, AudioState::running}, {host, AudioState::idle},
                              {host, AudioState::running},      {listening, AudioState::idle},
                              {host, AudioState::idle}};
  u32 all_steps = kNever;
  for (u32 first = 0; first <= all_steps; ++first)
    for (const u32 count : {0u, 1u, 3u, kNever}) {
      SCOPED_TRACE(testing::Message() << count << " failures from step " << first);
      fail(first, count);
      for (const auto& [chain, wanted] : requests) {
        const IoStatus status = chain.request_state(wanted);
        expect_consistent(count < 2 && wanted != AudioState::idle);
        if (status == IoStatus::ok || wanted == AudioState::idle) {
          EXPECT_EQ(chain.state(), wanted);
        }
      }
      if (!count) all_steps = steps;
      fail(kNever, 0);
      for (PlayedNode* const node : nodes) {
        node->retry_failed_operations();
        const AudioState host_wants = node == &trigger ? AudioState::idle : host.state();
        EXPECT_EQ(node->state(), std::max(host_wants, listening.state())) << "without being asked";
      }
      for (const AudioState wanted : {AudioState::running, AudioState::idle})
        for (AudioChain* const one : {&host, &listening}) EXPECT_EQ(one->request_state(wanted), IoStatus::ok);
      for (const PlayedNode* node : nodes) ASSERT_EQ(node->state(), AudioState::idle);
    }
  EXPECT_EQ(all_steps, 32u);  // four steps up and four down for each of the four nodes
}
}  // namespace
