#include "neural/framework/host/channels.h"

#include <gtest/gtest.h>

#include <vector>

#include "chip/neural.h"
#include "kernel/native/chip.h"
#include "kernel/native/registers.h"
#include "neural/framework/platform/devices.h"
#include "neural/framework/platform/platform_isr_manager.h"
#include "neural/framework/tasks/native/test_tasks.h"
#include "soc/neural/platform.h"

constinit const RegisterWindow neural_doorbell_registers{0x8000, 0x4004};
constinit const u32 neural_doorbell_line = chip::kNeuralDoorbellInterrupt;

namespace {
struct ChannelsTest : TaskTest {
  struct End {  // the host's side of a channel
    explicit End(ChannelDirection direction) : entries(4), ring(entries, direction, Ring::kHost) {}
    std::vector<ChannelEntry> entries;
    Ring ring;
  };
  End commands{kRequestsFromHost}, calls{kRequestsFromFirmware}, looks{kRequestsFromHost};

  NativeChip chip;
  soc::NeuralPlatform platform{chip.interrupts};
  NativeRegisterWindow window{0, 0x10000, platform};
  CPlatformIPIManager doorbells{"IPIManager", nullptr};
  CPlatformISRManager interrupts{"ISRManager", nullptr, doorbells};
  CObject parent{"mill", nullptr};
  Channels channels{&parent,
                    std::vector<ChannelParameters>{{"commands", kRequestsFromHost, 2, commands.entries},
                                                   {"calls", kRequestsFromFirmware, 5, calls.entries},
                                                   {"looks", kRequestsFromHost, 2, looks.entries}},
                    kAboveTest};

  void ask(End& end, u64 length) {
    EXPECT_TRUE(end.ring.send({16, length, 0}));
    platform.ring(2);
    chip.run_for(soc::kMicrosecond);
  }
};

struct Listener {
  Channel* channel = nullptr;
  std::vector<u64> heard;
  u32 calls = 0;
  static void hear(void* listener) {
    auto& self = *static_cast<Listener*>(listener);
    ++self.calls;
    if (!self.channel) return;  // called during the registration
    while (const auto message = self.channel->receive()) self.heard.push_back(message->length);
  }
};

TEST_F(ChannelsTest, ChannelsWithACommonDoorbellShareAManager) {
  CChannelManager *first, *second;
  u64 index = 9;
  ASSERT_EQ(RealChannelGet("commands", &first, &index), 0);
  EXPECT_EQ(index, 0u);
  ASSERT_EQ(RealChannelGet("looks", &second, &index), 0);
  EXPECT_EQ(index, 1u);
  EXPECT_EQ(first, second);
  EXPECT_STREQ(first->name(), "millChMan02");
  EXPECT_STREQ(RealChannelManagerTargetGet("calls")->name(), "millChMan05");
  EXPECT_EQ(first->Size(1), 4u);
  EXPECT_EQ(first->Size(2), 0u);
  EXPECT_EQ(RealChannelGet("call", &first, &index), -1);
  EXPECT_EQ(RealChannelManagerTargetGet(""), nullptr);
  EXPECT_EQ(RealChannelIndexTargetGet("other"), 0u);
}

TEST_F(ChannelsTest, CallsBackForMessagesOfTheRegisteredChannel) {
  CChannelManager& manager = *RealChannelManagerTargetGet("looks");
  Listener listener;
  EXPECT_EQ(manager.RegisterByIndex(2, Listener::hear, &listener), nullptr);
  ask(looks, 7);
  listener.channel = manager.RegisterByIndex(1, Listener::hear, &listener);
  ASSERT_NE(listener.channel, nullptr);
  EXPECT_EQ(listener.calls, 1u);
  EXPECT_EQ(manager.RegisterByIndex(1, Listener::hear, &listener), nullptr);

  ask(looks, 8);
  ask(commands, 9);
  EXPECT_EQ(listener.heard, (std::vector<u64>{7, 8}));
  EXPECT_EQ(listener.calls, 2u);

  manager.Unregister(&channels[0]);  // a channel of another manager
  ask(looks, 10);
  manager.Unregister(listener.channel);
  ask(looks, 11);
  EXPECT_EQ(listener.heard, (std::vector<u64>{7, 8, 10}));
  EXPECT_NE(manager.RegisterByIndex(1, nullptr, nullptr), nullptr);
}

TEST_F(ChannelsTest, NotifiesTheHostWhenSendingAnAnswer) {
  u32 rung = 0;
  platform.on_doorbells = [&](u32 bells) { rung = bells; };
  Channel* const channel = &channels[0];
  EXPECT_EQ(IOProcessorChannelSend(channel, 0, 1, 2), -1);
  EXPECT_EQ(rung, 0u);
  ask(commands, 3);
  EXPECT_TRUE(IOProcessorChannelMessageAvailable(channel));
  u64 address, length, argument;
  EXPECT_EQ(IOProcessorChannelReceive(channel, &address, &length, &argument), 0);
  EXPECT_EQ(length, 3u);
  EXPECT_EQ(IOProcessorChannelReceive(channel, &address, &length, &argument), -1);
  EXPECT_EQ(IOProcessorChannelSend(channel, address, 4, 0), 0);
  EXPECT_EQ(rung, 4u);
  EXPECT_EQ(commands.ring.receive()->length, 4u);

  rung = 0;
  for (u64 i = 0; i < 2 * channel->size(); ++i) {  // more messages than the ring has entries
    ask(commands, i);
    EXPECT_EQ(IOProcessorChannelUnidirectionalReceive(channel, &address, &length, &argument), 0);
    EXPECT_EQ(length, i);
    EXPECT_TRUE(commands.ring.receive());
  }
  EXPECT_EQ(rung, 0u);
}
}  // namespace
