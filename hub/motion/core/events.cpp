#include "hub/motion/core/events.h"

#include <algorithm>
#include <cstring>
#include <utility>

void QVREventGroup::post(const void* payload) {
  const LockGuard guard(lock);
  post_with_lock_held(payload);
}

void QVREventGroup::post_with_lock_held(const void* payload) {
  for (QVREvent* event = events; event; event = event->next_) event->post(payload);
}

void QVREvent::attach(u32 (*handler)(void*), void* object, RunLoop* run_loop) {
  object_ = object;
  source_.init(handler, this);
  has_run_loop_ = run_loop;
  if (run_loop) run_loop->addEventSource(source_);
  const LockGuard guard(group_.lock);
  next_ = group_.events;
  group_.events = this;
}

void QVREvent::post(const void* payload) {
  if (size_) std::memcpy(payload_, payload, size_);
  if (enabled_ && has_run_loop_) source_.signal();
}

void QVREvent::set(bool active, bool enabled) {
  const LockGuard guard(group_.lock);
  if (active == active_ && enabled == enabled_) return;
  active_ = active;
  enabled_ = enabled;
  notify_watchers();
}

void QVREvent::set_max_latency(u32 latency) {
  const LockGuard guard(group_.lock);
  if (std::exchange(max_latency_, latency) != latency && active_) notify_watchers();
}

void QVREvent::notify_watchers() {
  for (QVREventGroupWatcher* watcher = group_.watchers; watcher; watcher = watcher->next_)
    watcher->source_.signal();
}

void QVREventGroupWatcher::attach(RunLoop& run_loop) {
  run_loop.addEventSource(source_);
  const LockGuard guard(group_.lock);
  next_ = group_.watchers;
  group_.watchers = this;
}

u32 QVREventGroupWatcher::pendingCount() const {
  const LockGuard guard(group_.lock);
  u32 count = 0;
  for (const QVREvent* event = group_.events; event; event = event->next_) count += event->active_;
  return count;
}

u32 QVREventGroupWatcher::max_latency() const {
  const LockGuard guard(group_.lock);
  u32 least = kDefaultMaxLatency;
  for (const QVREvent* event = group_.events; event; event = event->next_)
    if (event->active_) least = std::min(least, event->max_latency_);
  return least;
}
