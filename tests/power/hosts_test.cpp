// needs: images/minimal images/dispfw images/hubfw images/dmashimfw
// A host that reads its mailbox in bursts, answers twice or late, and sends requests before the previous ones are
// complete.
#include <gtest/gtest.h>

#include <random>

#include "host/machines.h"

namespace {
class RandomPowerHost {
 public:
  RandomPowerHost(const char* image, u32 seed)
      : random_(seed), machine_(host::make_machine(image, {.retention = seed % 2 == 0})) {
    session_.mailbox.on_traffic = [this](const host::MailboxTransfer& traffic) { repeat_randomly(traffic); };
    read_in_bursts(true);
    session_.boot();
    management_.switches_on = false;  // the test switches the power itself
  }

  void request_work() {
    constexpr u32 kStates[] = {3, 8, 32, 33};
    const u32 state = kStates[random_() % 4];
    switch (random_() % 6) {
      case 0: return set_power(state);
      case 1: return management_.request_power(state);
      case 2: return session_.io_reports.refresh();
      case 3: return session_.crash_logs.request();
      default: return run_for(random_() % 3000 * soc::kMicrosecond);
    }
  }
  void finish_changes() {
    run_for(50 * soc::kMillisecond);
    set_power(KSQ_POWER_ON);
    management_.request_power(KSQ_POWER_ON);
    run_for(50 * soc::kMillisecond);
  }
  bool is_answered() {
    management_.echo(++echoes_);
    return session_.run_until([this] { return management_.is_up() && management_.last_echo() == echoes_; });
  }

 private:
  void set_power(u32 state) {  // never requests the same state twice
    if (std::exchange(power_, state) != state) management_.set_host_power_state(state);
  }
  void run_for(soc::Time duration) {
    session_.run_for(duration);
    if (machine_->chip.core.is_off()) machine_->chip.start(chip::kRamAddress);
  }
  void read_in_bursts(bool reads) {
    session_.mailbox.enable_reading(reads);
    machine_->chip.core.schedule_after(random_() % (reads ? 300 : 1500) * soc::kMicrosecond,
                                       [=, this] { read_in_bursts(!reads); });
  }
  // Sometimes repeats the host's messages about the log, the debug events and the reports.
  void repeat_randomly(const host::MailboxTransfer& traffic) {
    if (!traffic.from_host || traffic.endpoint < 2 || traffic.endpoint > 4 || random_() % 8) return;
    machine_->chip.core.schedule_after(random_() % 3000 * soc::kMicrosecond,
                                       [=, this] { session_.mailbox[traffic.endpoint].send(traffic.word); });
  }

  std::mt19937 random_;
  std::unique_ptr<host::Machine> machine_;
  host::Session& session_ = machine_->session;
  host::ManagementProtocol& management_ = session_.management;
  u32 power_ = KSQ_POWER_ON, echoes_ = 0;
};

class Hosts : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(All, Hosts, testing::Values("minimal", "dispfw", "hubfw", "dmashimfw"),
                         [](const auto& info) { return std::string(info.param); });

TEST_P(Hosts, ReceiveAnswersToOverlappingAndRepeatedRequests) {
  for (const u32 seed : {7, 8, 18}) {
    SCOPED_TRACE(seed);
    RandomPowerHost host(GetParam(), seed);
    for (u32 request = 0; request < 60; ++request) host.request_work();
    host.finish_changes();
    EXPECT_TRUE(host.is_answered());
  }
}
}  // namespace
