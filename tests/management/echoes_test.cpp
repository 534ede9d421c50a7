#include "tests/management/echoes.h"

#include <gtest/gtest.h>

#include <random>

#include "host/describe.h"
#include "host/session.h"
#include "host/text.h"
#include "kernel/protocol/buffer_word.h"
#include "kernel/protocol/system_endpoints.h"
#include "kernel/status.h"

namespace {
struct Machine {
  explicit Machine(std::string_view image = "tests/management/echoes", u64 address = chip::kRamAddress)
      : chip({.ram = address & -(u64{2} << 20)}), session(image, chip, address) {}

  soc::Chip chip;
  host::Session session;
  host::ManagementProtocol& management = session.management;

  u64 request_echoes(const EchoRequest& request) {
    session.mailbox[32].send(request.word);
    return session.next(32);
  }
};

EchoRequest request(u32 value, bool waits) {
  EchoRequest request;
  request.value = value;
  request.waits = waits;
  return request;
}

struct SentWord {
  bool by_host;
  u32 endpoint;
  u64 word;
  bool operator==(const SentWord&) const = default;
};
void PrintTo(const SentWord& sent, std::ostream* out) {
  *out << to_text(host::MailboxTransfer{0, sent.by_host, sent.endpoint, sent.word}) << std::hex << " ["
       << sent.word << ']';
}

// Removes the address from a word, because it depends on earlier allocations.
SentWord without_address(const host::MailboxTransfer& traffic) {
  BufferDescriptorWord word{traffic.word};
  const bool has_address = traffic.endpoint != KSQ_EP_MANAGEMENT &&
                           (word.type == kBufferSizeInPages || word.type == kBufferSizeInMegabytes);
  if (has_address) word.address = 0;
  return {traffic.from_host, traffic.endpoint, word.word};
}

std::vector<SentWord> boot_conversation() {
  std::vector<SentWord> words = {
      {false, 0, 0x0010'0000'000C'000C}, {true, 0, 0x0020'0001'000C'000C},  // version 12
      {false, 0, 0x0080'0000'0000'0017}, {true, 0, 0x0080'0000'0000'0017},  // endpoints 0, 1, 2, 4
      {false, 0, 0x0080'0001'0000'0003}, {true, 0, 0x0080'0001'0000'0003},  // endpoints 32, 33
      {false, 0, 0x0088'0003'0000'0010}, {true, 0, 0x0088'0003'0000'0010},  // endpoint 100
      {false, 1, 0x0011'0000'0000'0000},                                    // crash buffer requested
      {false, 4, 0x0014'0000'0000'0000}, {true, 4, 0x0014'0000'0000'0000},  // report buffer granted
      {false, 4, 0x00C0'0000'0000'0000},                                    // report buffer formatted
  };
  for (int channel = 0; channel < 11; ++channel) {
    words.push_back({false, 4, 0x0080'0000'0000'0000});
    words.push_back({true, 4, 0x0080'0000'0000'0000});
  }
  words.insert(words.end(), {
                                {false, 0, 0x0070'0000'0000'0020},
                                {true, 0, 0x00B0'0000'0000'0020},
                                {false, 2, 0x0080'0000'5000'0010},  // 16 log entries of 80 characters
                                {false, 2, 0x0010'1000'0000'0000},
                                {true, 2, 0x0010'1000'0000'0000},
                                {false, 0, 0x00B0'0000'0000'0020},
                            });
  return words;
}

TEST(Management, ExchangesTheExpectedMessagesWithTheHostAtBoot) {
  const std::vector<SentWord> expected = boot_conversation();
  for (const char* const image : {"tests/management/echoes", "tests/management/echoes_release"})
    for (const u64 address : {chip::kRamAddress, chip::kRamAddress + 0x123'5000, u64{0x4000}, u64{0}}) {
      SCOPED_TRACE(testing::Message() << image << " at " << std::hex << address);
      Machine machine(image, address);
      machine.session.boot();
      const auto& transcript = machine.session.mailbox.transcript;
      ASSERT_EQ(transcript.size(), expected.size());
      for (std::size_t i = 0; i < expected.size(); ++i)
        EXPECT_EQ(without_address(transcript[i]), expected[i]) << "word " << i;
    }
}

TEST(Management, AnswersEchoRequestsWithTheSameValue) {
  Machine machine;
  machine.session.boot();
  for (const u32 value : {0u, 0x1234'5678u, 0xFFFF'FFFFu}) {
    machine.management.echo(value);
    ASSERT_TRUE(machine.session.run_until([&] { return machine.management.last_echo() == value; }));
  }
}

TEST(Management, HostStartsAndStopsEndpoints) {
  Machine machine;
  machine.management.starts = [](u32 endpoint) { return endpoint != 33; };
  machine.session.boot();
  EXPECT_EQ(machine.request_echoes(request(1, false)), KSQ_ST_NOT_READY);

  machine.session.mailbox[32].send(request(2, true).word);
  machine.session.run_for(soc::kSecond);
  EXPECT_FALSE(machine.session.mailbox[33].has_message());
  machine.management.start(33);
  EXPECT_EQ(machine.session.next(33), 2u);
  EXPECT_EQ(machine.session.next(32), KSQ_ST_OK);

  machine.management.stop(33);
  EXPECT_EQ(machine.request_echoes(request(3, false)), KSQ_ST_NOT_READY);
  for (const u32 endpoint : {3u, 12u, 31u, 34u, 101u, 0xFFFFu}) {  // these endpoints do not exist
    machine.management.start(endpoint);
    machine.management.stop(endpoint);
  }
  machine.management.start(33);
  EXPECT_EQ(machine.request_echoes(request(4, false)), KSQ_ST_OK);
}

// Returns the message with which this word must stop the image, or "".
std::string reason_to_stop(const ManagementWord& word, u32 host_power) {
  const auto stop = [&](KSQ_status status) { return host::print("MGMT msg=0x%lx st=%x", word.word, status); };
  switch (word.type) {
    case kHelloReply: {
      const bool agreed =
          word.lowest_version == kManagementVersion && word.highest_version == kManagementVersion;
      return agreed ? "" : stop(KSQ_ST_BAD_STATE);
    }
    case kEchoReply: return stop(KSQ_ST_NOT_SUPPORTED);
    case 9:
    case 12:
    case 13:
    case 14: return stop(KSQ_ST_BAD_STATE);
    case kHostPower: {
      const u32 state = power_state_from_wire(word.power);
      return state == host_power ? host::print("Invalid AP power: %d\n", state) : "";
    }
    default: return "";
  }
}

// Any word of the host is either handled, or refused, or stops the image with a reason in the crash log.
TEST(Management, StopsTheImageOnlyForInvalidMessages) {
  std::mt19937_64 random(1);
  std::optional<Machine> machine;
  u32 host_power = KSQ_POWER_ON, stops = 0, sleeps = 0;
  for (u32 i = 0; i < 400; ++i) {
    if (!machine) {
      machine.emplace().session.boot();
      host_power = KSQ_POWER_ON;
    }
    ManagementWord word{random() >> random() % 64 & (random() % 2 ? ~u64{0} : 0x223)};
    word.type = i % 16;
    SCOPED_TRACE(testing::Message() << std::hex << word.word);
    const std::string reason = reason_to_stop(word, host_power);
    machine->session.mailbox[KSQ_EP_MANAGEMENT].send(word.word);
    if (word.type == kHostPower) host_power = power_state_from_wire(word.power);
    try {
      machine->session.run_for(soc::kMillisecond);
      if (machine->chip.core.is_off()) {
        ++sleeps;
        if (machine->management.power() == KSQ_POWER_OFF) {
          machine.reset();
          continue;
        }
        machine->chip.start(chip::kRamAddress);
        machine->session.run_for(soc::kMillisecond);
      }
      machine->management.start(KSQ_EP_MANAGEMENT);  // the endpoint may have been stopped
      machine->management.echo(i);
      ASSERT_TRUE(machine->session.run_until([&] { return machine->management.last_echo() == i; }));
      EXPECT_EQ(reason, "");
    } catch (const host::ImageStopped& stopped) {
      ++stops;
      ASSERT_EQ(machine->session.crash_logs.logs.size(), 1u);
      EXPECT_EQ(machine->session.crash_logs.logs[0].message, reason);
      machine.reset();
    }
  }
  EXPECT_GT(stops, 100u);
  EXPECT_GT(sleeps, 5u);
}
}  // namespace
