// needs: images/dispfw
// needs: tests/display/television
// A host that sends random requests at random times. Each of its swaps must be reported exactly once, pictures must
// keep coming, and no memory may leak.
//
//   build/tests/tests.display.endurance --gtest_shuffle --gtest_random_seed=1 --gtest_repeat=1000
//
// runs a thousand other sequences, and --gtest_also_run_disabled_tests one that takes hours.
#include <gtest/gtest.h>

#include "tests/display/random_host.h"

namespace {
using host::RandomHost, host::RandomHostOptions;

struct Endurance : testing::TestWithParam<RandomHostOptions> {
  static void run(u32 rounds) {
    constexpr u32 kActions = 50;
    // Bytes that may stay allocated: the last swap, and the event logs of the display link's services.
    constexpr u64 kKept = 12 << 10;
    const u32 seed = GTEST_FLAG_GET(shuffle)
                         ? static_cast<u32>(testing::UnitTest::GetInstance()->random_seed())
                         : GetParam().seed;
    RandomHost host(seed, GetParam());
    try {
      host.perform_all_actions();
      host.settle();
      const u64 free = host.free_memory();
      for (u32 round = 0; round < rounds; ++round) {
        for (u32 i = 0; i < kActions; ++i) {
          host.perform_random_action();
          host.pause();
        }
        host.settle();
        ASSERT_GE(host.free_memory() + kKept, free) << "seed " << seed << ", round " << round;
      }
    } catch (const std::exception& error) {
      FAIL() << "seed " << seed << ": " << error.what() << "\n" << host.action_log();
    }
  }
};
TEST_P(Endurance, HandlesRandomRequests) { run(3); }
TEST_P(Endurance, DISABLED_HandlesRandomRequestsForHours) { run(300); }
INSTANTIATE_TEST_SUITE_P(
    , Endurance,
    testing::Values(
        RandomHostOptions{"WithItsPanel"},
        // The firmware has a service for the panel even if it does not control the panel's link. With this seed, this
        // service ends while the panel's brightness is being set.
        RandomHostOptions{
            .name = "WithoutAPanel", .boot_arguments = "gxv_vistub=1", .controls_panel = true, .seed = 3002},
        RandomHostOptions{.name = "WithAPanelThatFlashes", .protects_from_flash = true},
        RandomHostOptions{.name = "CountingItsWear", .counts_wear = true, .is_busy = true},
        RandomHostOptions{
            .name = "BehindACable",
            .boot_arguments =
                "av_controller_log_size=4 av_device_log_size=4 av_service_log_size=4 av_interface_log_size=4",
            .image = "tests/display/television",
            .is_external = true}),
    [](const auto& info) { return std::string(info.param.name); });
}  // namespace
