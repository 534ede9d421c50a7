// needs: images/dispfw images/hubfw images/gpufw images/dmashimfw
// needs: images/neuralfw images/sensefw_wx72 images/sensefw_wx73 images/sensefw_wx74 images/sensefw_wx75 images/sensefw_wx76
// Starts every image and compares all words of its greeting with the expected ones.
#include <gtest/gtest.h>

#include "host/machines.h"
#include "host/neural/machine.h"
#include "kernel/protocol/system_endpoints.h"

namespace {
struct Greeting {
  const char* image;
  std::vector<u64> words;
  u32 first = KSQ_EP_MANAGEMENT, last = KSQ_EP_MANAGEMENT;  // endpoints that the words are sent on
};
std::ostream& operator<<(std::ostream& out, const Greeting& greeting) { return out << greeting.image; }

// Each endpoint sends two words to the always-on processor: endpoint started, and ready to use the shared memory.
Greeting sensing(const char* image) {
  constexpr u64 kGo = 0xA0'0000'0000'0000, kReady = 0xA5'0000'0000'0000;
  return {image, {kGo, kGo, kGo, kReady, kReady, kReady}, 32, 34};
}

// The words are: version, two words with the endpoints, "power on", and confirmation of the host's power state.
const Greeting kManaged[] = {
    {"dispfw",
     {0x0010'0000'000C'000C, 0x0080'0000'0000'001F, 0x0088'0001'0080'07FF, 0x0070'0000'0000'0020,
      0x00B0'0000'0000'0020}},
    {"hubfw",
     {0x0010'0000'000C'000C, 0x0080'0000'0000'0557, 0x0088'0001'03FF'FFFF, 0x0070'0000'0000'0020,
      0x00B0'0000'0000'0020}},
    {"gpufw",
     {0x0010'0000'000C'000C, 0x0080'0000'0000'0003, 0x0088'0001'0000'0003, 0x0070'0000'0000'0020,
      0x00B0'0000'0000'0020}},
    {"dmashimfw",
     {0x0010'0000'000C'000C, 0x0080'0000'0000'001F, 0x0088'0001'0000'0001, 0x0070'0000'0000'0020,
      0x00B0'0000'0000'0020}},
};
const Greeting kOthers[] = {
    sensing("sensefw_wx72"),
    sensing("sensefw_wx73"),
    sensing("sensefw_wx74"),
    sensing("sensefw_wx75"),
    sensing("sensefw_wx76"),
    // The words that the firmware writes to its scratch registers (neural/protocol/boot.h), in this order: the number
    // of channels, the size of the channel table, the size of a row of this table, the minimum size of the additional
    // heap, kScratchHandshakeFlag, and the handshake word. After the host's answer, the firmware writes the table's
    // address and the handshake word again. Finally, it writes kLockTakenValue, and the 0 that clears the host's start
    // command.
    {"neuralfw",
     {7, 61248, 256, 8 << 20, 0, kHandshakeValue, 0x60'4000, kHandshakeValue, kLockTakenValue, 0},
     host::NeuralHost::kFirstScratchEndpoint,
     host::NeuralHost::kFirstScratchEndpoint + kScratchHandshake},
};

std::vector<u64> heard(const host::Mailbox& mailbox, const Greeting& greeting) {
  std::vector<u64> words;
  for (const host::MailboxTransfer& said : mailbox.transcript)
    if (!said.from_host && said.endpoint >= greeting.first && said.endpoint <= greeting.last)
      words.push_back(said.word);
  return words;
}

const auto kName = [](const auto& greeting) { return greeting.param.image; };
class Images : public testing::TestWithParam<Greeting> {};
INSTANTIATE_TEST_SUITE_P(Managed, Images, testing::ValuesIn(kManaged), kName);
INSTANTIATE_TEST_SUITE_P(Other, Images, testing::ValuesIn(kOthers), kName);
class ImagesWithPowerManagement : public testing::TestWithParam<Greeting> {};
INSTANTIATE_TEST_SUITE_P(All, ImagesWithPowerManagement, testing::ValuesIn(kManaged), kName);

TEST_P(Images, SendTheExpectedStartMessagesAtAnyLoadAddress) {
  const host::MachineOptions places[] = {{}, {.address = chip::kRamAddress + 0x123'5000, .retention = false}};
  for (const host::MachineOptions& place : places) {
    SCOPED_TRACE(place.address);
    const auto machine = host::make_machine(GetParam().image, place);
    machine->session.boot();
    EXPECT_EQ(heard(machine->session.mailbox, GetParam()), GetParam().words);
    machine->session.run_for(soc::kSecond);  // throws if the image stops
    EXPECT_TRUE(machine->session.is_up());
  }
}

TEST_P(ImagesWithPowerManagement, AnswerTheHostAfterEachSleepOfTheCore) {
  const auto machine = host::make_machine(GetParam().image);
  host::ManagementProtocol& management = machine->session.management;
  machine->session.boot();
  for (const u32 round : {1, 2}) {
    management.set_host_power_state(KSQ_POWER_SLEEP);
    management.request_power(KSQ_POWER_SLEEP);
    ASSERT_TRUE(machine->session.run_until([&] { return machine->chip.core.is_off(); })) << round;
    machine->chip.start(chip::kRamAddress);
    management.set_host_power_state(KSQ_POWER_ON);
    ASSERT_TRUE(machine->session.run_until(machine->session.is_up)) << round;
    management.echo(round);
    EXPECT_TRUE(machine->session.run_until([&] { return management.last_echo() == round; }));
  }
}
}  // namespace
