// image: neuralfw/devices.cpp neuralfw/endpoints.cpp neuralfw/memory.cpp APPLICATION neural/framework
// image: KERNEL release PAGE_SIZE 16384 TTBR_SELECT 1 ADDRESS_SPACE_LOG2 34 PAGE_TABLES 64 INIT_STACK 8192 HEAP 1048576
// Runs the neural firmware's framework without a neural engine.
#include "neural/framework/platform/early_panic.h"
#include "neural/framework/platform/platform_environment.h"
#include "tests/neural/platform.h"
#include "tests/probe.h"

namespace {
void sleep(CPlatformEnvironment& environment) {
  environment.SuspendHookSet([](void*, u32 phase) { CLogger::Print("phase %d\n", static_cast<int>(phase)); },
                             nullptr);
  environment.Suspend();
  KSQ_scheduler_pause(100);  // until the timers run again after the sleep
  CLogger::Print("slept well\n");
}

void shut_down(CPlatformEnvironment& environment) {
  KSQ_scheduler_pause(1'000'000);
  environment.Shutdown();
}

void pass_token(CPlatformEnvironment&) {
  CIPSynchroReal::instance->TokenGet();
  CLogger::Print("ours\n");
  CIPSynchroReal::instance->TokenGive();
  CIPSynchroReal::instance->TokenGive();  // waits until the host has taken the token
  CLogger::Print("given twice\n");
}

void tick(CPlatformEnvironment& environment) {
  static CTimerManager timer("clock", &environment, 100, 1'000'000'000, false);
  constexpr u32 kPeriod = 100'000;
  timer.Start(
      kPeriod, 3, [](u64 count, void*) { report(8, count); }, nullptr);
}

volatile u32* volatile nowhere = reinterpret_cast<u32*>(0x123);
void crash(CPlatformEnvironment&) { *nowhere = 5; }

void crash_in_interrupt(CPlatformEnvironment& environment) {
  static CTimerManager timer("clock", &environment, 100, 1'000'000'000, false);
  timer.Start(
      1000, 1, [](u64, void*) { crash(*CPlatformEnvironment::instance); }, nullptr);
}

void panic(CPlatformEnvironment&) { zqm_early_panic(5, "no mill"); }
}  // namespace

int main() {
  static CPlatformEnvironment environment;
  constexpr void (*kScenarios[])(CPlatformEnvironment&) = {sleep, shut_down,          pass_token, tick,
                                                           crash, crash_in_interrupt, panic};
  static const auto run = kScenarios[scenario()];
  CTaskPool::instance->Spawn(
      "test", 64, 1024,
      [] {
        run(environment);
        CTaskPool::instance->Terminate(nullptr);
      },
      nullptr, true);
  environment.Idle();
}
