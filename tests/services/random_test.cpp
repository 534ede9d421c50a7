// needs: images/minimal
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "host/describe.h"
#include "host/session.h"
#include "kernel/protocol/kdebug_format.h"
#include "kernel/protocol/system_endpoints.h"
#include "tests/random_interrupts.h"

namespace {
// Writes to random places of the shared memory, and lets interrupt lines chatter.
class RandomFaults {
 public:
  explicit RandomFaults(soc::Chip& chip) : chip_(chip) {}

  void corrupt_memory(const host::SharedMemory& memory) {
    constexpr u64 kDistance = 0x10'0000;  // distance between the buffers that the host provides
    const u64 place =
        random_() % 2 ? random_() % 0x4'0000 : random_() % 16 * kDistance + random_() % 0x2'0000;
    const u64 values[] = {0, ~u64{0}, random_(), random_() % 64};
    memory.at(chip_.options.host_ram + place / 8 * 8, 8).at<u64>() = values[random_() % 4];
  }

  void toggle_interrupts() {
    constexpr u32 kLines[] = {chip::kInboxInterrupt, chip::kInboxOverflowInterrupt,
                              chip::kInboxUnderflowInterrupt};
    toggle_lines_randomly(chip_, kLines, random_);
  }

 private:
  soc::Chip& chip_;
  std::mt19937_64 random_{1};
};

struct Machine {
  Machine() {
    session.boot();
    session.management.switches_on = false;  // the test switches the power itself
  }

  // Returns whether the image still answers its host, possibly after a restart from sleep.
  bool answers(u32 question) {
    for (int attempt = 0; attempt < 3; ++attempt) {
      if (chip.core.is_off()) chip.start(chip::kRamAddress);
      for (u32 endpoint = 0; endpoint <= KSQ_EP_REPORT; ++endpoint) session.management.start(endpoint);
      session.management.echo(question);
      session.run_until([&] { return session.management.last_echo() == question || chip.core.is_off(); });
      if (session.management.last_echo() == question) return true;
    }
    return false;
  }
  // Reads the crash log directly from its buffer, because the host may have stopped the endpoint that announces the
  // log.
  std::string reason() const {
    const auto log = host::read_crash_log(session.crash_logs.buffer().bytes);
    return log ? log->message : "none";
  }

  soc::Chip chip;
  host::Session session{"minimal", chip};
  RandomFaults faults{chip};
};

// The words of a host that sends at random on all endpoints. Nearly all words are chosen so that they do not stop the
// image, because only an image that runs for a while reaches unusual states.
class RandomWords {
 public:
  host::MailboxTransfer next() {
    const u32 endpoint = random_() % (KSQ_EP_REPORT + 1);
    u64 word = random_() >> random_() % 64;
    if (random_() % 2) word = u64{random_() % 16} << 52 | random_() % 64;
    if (random_() % 100) word = harmless(endpoint, word);
    if (endpoint == KSQ_EP_KDEBUG) word = with_memory(word);
    return {0, true, endpoint, word};
  }
  u32 host_power = KSQ_POWER_ON;

 private:
  u64 harmless(u32 endpoint, u64 word) {
    if (endpoint == KSQ_EP_CRASHLOG)
      return random_() % 2 ? u64{KSQ_CRASH_MESSAGE_LOG} : kClearCrashLogMessage;
    if (endpoint != KSQ_EP_MANAGEMENT) return word;
    ManagementWord management{word};
    management.type = one_of({0, 1, kEchoRequest, kStartOrStopEndpoint, kStartOrStopEndpoint, kLocalPower,
                              kLocalPower, kLocalPowerAck, kEndpointMap, kPowerHold, kHostPower, 15});
    if (management.type == kStartOrStopEndpoint) {
      management.endpoint = random_() % 6;
      management.value = one_of({kStartEndpointAction, kStartEndpointAction, kStopEndpointAction});
    }
    if (management.type == kLocalPower) management.power = power_state_to_wire(one_of({3, 4, 5, 8, 32, 33}));
    if (management.type == kHostPower) {
      u32 state;
      do state = one_of({3, 4, 5, 8, 33});
      while (state == host_power);
      management.power = power_state_to_wire(host_power = state);
    }
    return management.word;
  }

  // Uses only addresses with memory behind them; the simulated coprocessor cannot write anywhere else.
  u64 with_memory(u64 word) {
    KdebugWord result{word};
    result.type = random_() % 12;
    if (result.type != kKdebugSetRing && result.type != kKdebugSetFilter) return result.word;
    const u64 offset_in_page = random_() % 50 ? 0 : word % 4096;
    result.value = chip::kHostRamAddress + random_() % 16 * 0x10'0000 + offset_in_page;
    return result.word;
  }

  u32 one_of(std::initializer_list<u32> values) { return values.begin()[random_() % values.size()]; }

  std::mt19937_64 random_{1};
};

TEST(RandomMailboxMessages, StopTheImageOnlyForExpectedReasons) {
  constexpr const char* kReasons[] = {"MGMT msg=0x",
                                      "Invalid AP power: ", "MBI queue overflow:", "!kb reg:", "Message Log"};
  RandomWords words;
  std::optional<Machine> machine;
  for (u32 i = 0; i < 4000; ++i) {
    if (!machine) {
      machine.emplace();
      words.host_power = KSQ_POWER_ON;
    }
    host::Session& session = machine->session;
    const host::MailboxTransfer word = words.next();
    SCOPED_TRACE(testing::Message() << i << ": " << to_text(word));
    session.mailbox[word.endpoint].send(word.word);
    for (u32 change = 0; change < 20; ++change) machine->faults.corrupt_memory(session.memory);
    if (i % 4) continue;
    if (i % 16 == 0) machine->faults.toggle_interrupts();
    try {
      session.run_for(soc::kMillisecond);
      if (machine->session.management.power() == KSQ_POWER_OFF) {  // permanently off
        machine.reset();
        continue;
      }
      ASSERT_TRUE(machine->answers(i));
    } catch (const host::ImageStopped& stopped) {
      const std::string reason = machine->reason();
      const auto known =
          std::ranges::find_if(kReasons, [&](auto start) { return reason.starts_with(start); });
      ASSERT_NE(known, std::end(kReasons)) << reason << stopped.what();
      machine.reset();
    }
  }
}
}  // namespace
