/*
 * Runs a benchmark image on a simulated chip and returns its start-up times, the round-trip times
 * of echoes and the timings that the image leaves in the chip's probe words. The time to reach
 * main comes from a second chip with its own session, because measuring it overwrites an
 * instruction. On the main chip the order matters: boot, echoes, then the image's own benchmark,
 * whose probe words are read after its answer.
 */
#include "host/benchmark.h"

#include <cstring>

#include "host/session.h"
#include "images/benchmark/protocol.h"

namespace host {
namespace {
// Returns the time from the image's first instruction to the start of a function, whose first instruction is replaced
// by one that the simulated core reports.
soc::Time time_until_function(const char* function, std::string_view image) {
  soc::Chip chip;
  Session session(image, chip);
  session.start();
  const auto code = session.variable(function, sizeof(u32)).bytes;
  constexpr u32 kWaitForInterrupt = 0xD503'207F;
  std::memcpy(code.data(), &kWaitForInterrupt, code.size());
  chip.core.replace_unsupported_instructions(code);
  // Reaching the patched function switches the core off, which is the condition that ends the run
  // below.
  chip.core.on_wait = [] { return soc::SleepMode::off; };
  if (!session.run_until([&] { return chip.core.is_off(); }))
    throw std::runtime_error("the image does not reach " + std::string(function) + " within a second");
  return chip.core.busy() - 1;
}

// A transcript entry's time includes the mailbox's latency, so subtracting it gives the moment of
// sending.
soc::Time time_of_sending(const MailboxTransfer& message) { return message.time - Mailbox::kLatency; }

soc::Timing measure_echo_times(Session& session) {
  soc::Timing timing{"from a word of the host's to the answer", {}};
  const auto& transcript = session.mailbox.transcript;
  // A new number in each round keeps the previous answer from ending the wait at once.
  for (u32 i = 1; i <= 100; ++i) {
    const soc::Time asked = session.chip.core.now();
    session.management.echo(i);
    if (!session.run_until([&] { return session.management.last_echo() == i; }))
      throw std::runtime_error("the image does not answer echo " + std::to_string(i) + " within a second");
    timing.rounds.push_back(time_of_sending(transcript.back()) - asked);
    session.run_for(100 * soc::kMicrosecond);
  }
  return timing;
}
}  // namespace

std::vector<soc::Timing> run_benchmark(std::string_view image) {
  soc::Chip chip;
  Session session(image, chip);
  session.boot();
  // A braced list is evaluated from left to right, so busy() is read before the echoes add to it.
  std::vector<soc::Timing> timings{
      {"From the image's first instruction", {}},
      {"to main", {time_until_function("main", image)}},
      {"to its first word for the host", {time_of_sending(session.mailbox.transcript.front())}},
      {"until both sides are on", {chip.core.busy()}},
      {"Operations", {}},
      measure_echo_times(session),
  };
  session.mailbox[kBenchmarkEndpoint].send(1);
  session.next(kBenchmarkEndpoint, 10 * soc::kSecond);
  for (soc::Timing& timing : soc::timings(chip.probe.words)) timings.push_back(std::move(timing));
  return timings;
}

// Sections of __TEXT that are not marked as code, such as constants, do not count.
u64 code_size(std::string_view image) {
  const Image content(image);
  u64 size = 0;
  for (const auto& section : content.segment("__TEXT").sections)
    if (section.is_code) size += section.size;
  return size;
}

}  // namespace host
