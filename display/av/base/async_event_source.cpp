#include "display/av/base/async_event_source.h"

#include <algorithm>

#include "display/platform/boot_args.h"
#include "kit/log.h"

Ref<PYXAVAsyncEventSource> PYXAVAsyncEventSource::create(Action action, ZLKService& owner, const char* name) {
  auto workloop = owner.getWorkloop();
  return workloop ? make<PYXAVAsyncEventSource>(std::move(action), std::move(workloop), name) : nullptr;
}

PYXAVAsyncEventSource::PYXAVAsyncEventSource(Action action, Ref<ZLKWorkloop> workloop, const char* name)
    : action_(std::move(action)),
      workloop_(std::move(workloop)),
      thread_(ZLKWorkloop::create(name)),
      timer_(make<ZLKTimerEventSource>([this] { workloop_->runAction([this] { run_action(); }); })),
      fails_hard_(boot_arg("av_async_event_fail_hard", 0)) {
  ignore(thread_->addEventSource(timer_));
}

PYXAVAsyncEventSource::~PYXAVAsyncEventSource() {
  disable();
  thread_->removeEventSource(*timer_);
}

void PYXAVAsyncEventSource::signalAfter(u64 microseconds) {
  constexpr u64 kMinTime = 5;
  constexpr const char* kRefused = "Detected unexpected event signaling during cancellation. Skipping!";
  const LockGuard lock(lock_);
  if (cancellers_) {
    if (fails_hard_) ZLKPanic(kRefused);
    zlk_log(kLogServiceTree, "%s", kRefused);
    return;
  }
  is_pending_ = true;
  timer_->setInterval(std::max(microseconds, kMinTime), false);
}

void PYXAVAsyncEventSource::run_action() {
  {
    const LockGuard lock(lock_);
    if (!std::exchange(is_pending_, false)) return;
  }
  is_running_ = true;
  action_();
  is_running_ = false;
  ZLKWorkloop::wakeup(&is_running_);
}

void PYXAVAsyncEventSource::cancel() {
  {
    const LockGuard lock(lock_);
    ++cancellers_;
    is_pending_ = false;
    timer_->cancel();
  }
  if (!workloop_->runAction([this] { return wait_for_action(); })) {
    if (fails_hard_) ZLKPanic("Unrecoverable error waiting for action completion!");
    zlk_log(kLogServiceTree, "Giving up!");
  }
  const LockGuard lock(lock_);
  --cancellers_;
}

bool PYXAVAsyncEventSource::wait_for_action() {
  constexpr u64 kMaxTime = 10'000'000;
  while (is_running_) {
    const IoStatus status = workloop_->sleep(&is_running_, kMaxTime);
    if (status == IoStatus::ok) continue;
    zlk_log(
        kLogServiceTree, "%s, ret=0x%08x",
        status == IoStatus::timed_out ? "Timed out waiting for action to complete" : "Unexpected wait result",
        static_cast<u32>(status));
    return !is_running_;
  }
  return true;
}

void PYXAVAsyncEventSource::disable() {
  {
    const LockGuard lock(lock_);
    ++cancellers_;  // before cancel(), so that other threads cannot request the action again when it returns
  }
  cancel();
}
