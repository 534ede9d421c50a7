#include "hub/application/load_tests.h"

#include "common/durations.h"
#include "hub/framework/dram/deferred_call.h"
#include "hub/framework/run_loops/pulse_monitor.h"
#include "kernel/core/interrupts.h"
#include "kernel/threads/thread.h"

namespace {
void busy_wait(u64 duration) {
  // Reads the clock only once in 1000 iterations, because this is slow on a simulated core.
  for (const u64 end = HMX_get_time() + duration; HMX_get_time() < end;)
    for (int turns = 0; turns < 1000; ++turns) asm volatile("");
}
}  // namespace

void CpuLoadGenerator::start(ServiceRecord& service, u32 period, u32 duration, bool masks_interrupts) {
  if (!std::exchange(is_set_up_, true)) source_.init<&CpuLoadGenerator::spin>(this);
  run_loop_ = service.service().run_loop;
  duration_ = duration;
  masks_interrupts_ = masks_interrupts;
  run_loop_->call([&] {
    run_loop_->addEventSource(source_);
    source_.signal_every(period);
  });
}

void CpuLoadGenerator::stop() {
  if (!run_loop_) return;
  run_loop_->call([&] {
    source_.stop();
    run_loop_->removeEventSource(source_);
  });
  run_loop_ = nullptr;
}

void CpuLoadGenerator::spin() {
  if (!masks_interrupts_) return busy_wait(duration_);
  const InterruptGuard masked;
  busy_wait(duration_);
}

void DramPowerHolder::init(RunLoop& run_loop) {
  start_.init<&DramPowerHolder::request_dram>(this);
  run_loop.addEventSource(start_);
  end_.init<&DramPowerHolder::release_dram>(this);
  run_loop.addEventSource(end_);
}

void DramPowerHolder::hold(u32 after, u32 duration) {
  duration_ = duration;
  if (after)
    start_.signal_after(after * kSecond);
  else
    request_dram();
}

void DramPowerHolder::request_dram() { HMX_dram_call_once(on_dram_ready, this, false); }

void DramPowerHolder::on_dram_ready(void* context) {
  DramPowerHolder& holder = *static_cast<DramPowerHolder*>(context);
  if (holder.duration_)
    holder.end_.signal_after(holder.duration_ * kSecond);
  else
    holder.release_dram();
}
void DramPowerHolder::release_dram() { HMX_dram_call_finish(); }

void HMX_test_pulse_monitor() {
  const auto sleep = [](void*) {
    HMX_pulse_monitor_pause();
    KSQ_scheduler_pause(kSecond);
    HMX_pulse_monitor_resume();
  };
  HMX_dram_call(sleep, nullptr);
}

u64 HMX_measure_core_clock() {
#ifdef __aarch64__
  // `kCounts` and `kCounts2` enable the counter of clock cycles; `kLength` is in microseconds.
  constexpr u64 kCounts = 1 << 0, kCounts2 = 1 << 16, kLength = 1000;
  const InterruptGuard masked;
  const u64 control = KSQ_READ_REGISTER(S3_1_C15_C0_0), selection = KSQ_READ_REGISTER(S3_1_C15_C1_0);
  KSQ_WRITE_REGISTER(S3_1_C15_C0_0, control | kCounts);
  KSQ_WRITE_REGISTER(S3_1_C15_C1_0, selection | kCounts2);
  u64 start = HMX_timebase_now();
  for (const u64 before = start; start == before;) start = HMX_timebase_now();
  const u64 first = KSQ_READ_REGISTER(S3_2_C15_C0_0);
  u64 end = start;
  while (end < start + HMX_us_to_ticks(kLength)) end = HMX_timebase_now();
  const u64 cycles = KSQ_READ_REGISTER(S3_2_C15_C0_0) - first;
  KSQ_WRITE_REGISTER(S3_1_C15_C0_0, control);
  KSQ_WRITE_REGISTER(S3_1_C15_C1_0, selection);
  return cycles * kSecond / HMX_ticks_to_us(end - start);
#else
  return 0;
#endif
}
