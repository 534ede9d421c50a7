// How motion modules hear of each other's results. Each kind of result is a topic; topics.h lists them all. Who posts to
// one knows nobody who listens, who listens does not know who posts, and either may be missing in an image:
//
//   Subscription<StepRecord> steps_{topics::steps};           // a member
//   steps_.attach<&Alarm::count>(this, run_loop);             // void count(const StepRecord&), on that run loop
//   steps_.signal();                                          // from now on
//
// A topic's latest value is all that a subscriber gets. Where every single one matters, as with samples, the topic is a
// channel, which keeps the last of them, and a ChannelReader gets each once, in order.
//
// Whoever produces something costly asks first whether it is wanted, and how late it may come, with a watcher.
#pragma once
#include <algorithm>
#include <span>

#include "hub/framework/run_loops/run_loop.h"

class QVREvent;
class QVREventGroupWatcher;

// How late listeners may hear, in microseconds. The usual ones judge over seconds.
constexpr u32 kAtOnce = 0, kUsualPatience = 80'000;

// What topics and channels have in common.
struct QVREventGroup {
  constexpr QVREventGroup() = default;
  QVREventGroup(const QVREventGroup&) = delete;

  void post(const void* payload);
  void post_locked(const void* payload);

  _ksq_lock lock;
  QVREvent* events = nullptr;  // the newest first; none ever leaves
  QVREventGroupWatcher* watchers = nullptr;
};

// One who listens. It hears nothing before signal() or enable().
class QVREvent {
 public:
  QVREvent(const QVREvent&) = delete;

  void signal() { set(true, true); }   // and wants the producer to run
  void enable() { set(false, true); }  // to what is produced for others
  void disable() { set(false, false); }
  void setEnabled(bool on) { set(on, on); }
  void set_demand(bool on) { set(on, true); }  // signal() or enable()
  bool is_active() const { return active_; }

  // Calls the handler now, for those that are on no run loop.
  void handle() { source_.action(source_.context); }

 protected:
  constexpr QVREvent(QVREventGroup& group, void* payload, u32 size, u32 patience = kUsualPatience)
      : group_(group), payload_(payload), size_(size), patience_(patience) {}
  void attach(u32 (*handler)(void* event), void* object, RunLoop* run_loop);

  QVREventGroup& group_;
  void* object_ = nullptr;  // whose handler it is

 private:
  friend struct QVREventGroup;
  friend class QVREventGroupWatcher;

  void set(bool active, bool enabled);
  void post(const void* payload);

  RunLoopEventSource source_{};
  QVREvent* next_ = nullptr;
  void* const payload_;
  const u32 size_, patience_;
  bool active_ = false, enabled_ = false;  // with the group's lock
  bool has_run_loop_ = false;
};

// Wants the producer to run, and does not look at what it produces.
class Demand : public QVREvent {
 public:
  constexpr explicit Demand(QVREventGroup& group, u32 patience = kUsualPatience)
      : QVREvent(group, nullptr, 0, patience) {}
  void attach() {
    QVREvent::attach([](void*) -> u32 { return 0; }, nullptr, nullptr);
  }
};

// Tells a producer that listeners have come or gone. It does not run for those who were there before.
class QVREventGroupWatcher {
 public:
  constexpr explicit QVREventGroupWatcher(QVREventGroup& group) : group_(group) {}

  template <auto handler, typename Object>
  void attachWatcher(Object* object, RunLoop& run_loop) {
    source_.init<handler>(object);
    attach(run_loop);
  }
  u32 pendingCount() const;  // how many want the producer to run
  u32 patience() const;      // of the least patient of them

 private:
  friend class QVREvent;
  void attach(RunLoop& run_loop);

  QVREventGroup& group_;
  RunLoopEventSource source_{};
  QVREventGroupWatcher* next_ = nullptr;
};

template <typename Value>
struct Topic : QVREventGroup {
  void post(const Value& value) { QVREventGroup::post(&value); }
};

template <typename Value>
class Subscription : public QVREvent {
 public:
  constexpr explicit Subscription(Topic<Value>& topic) : QVREvent(topic, &value_, sizeof value_) {}

  template <auto handler, typename Object>
  void attach(Object* object, RunLoop& run_loop) {
    QVREvent::attach(call<handler, Object>, object, &run_loop);
  }
  // Without a handler it only keeps the latest value.
  void attach() {
    QVREvent::attach([](void*) -> u32 { return 0; }, nullptr, nullptr);
  }

  Value latest() {
    const LockGuard guard(group_.lock);
    return value_;
  }

 private:
  template <auto handler, typename Object>
  static u32 call(void* event) {
    Subscription& self = *static_cast<Subscription*>(event);
    (static_cast<Object*>(self.object_)->*handler)(self.latest());
    return 0;
  }

  Value value_{};  // with the group's lock
};

// Entry number n lies at n modulo the size of the ring.
template <typename Entry>
class QVREventChannel : public QVREventGroup {
 public:
  constexpr explicit QVREventChannel(std::span<Entry> ring) : ring_(ring) {}

  void push(const Entry& entry) {
    const LockGuard guard(lock);
    ring_[written_++ % ring_.size()] = entry;
    post_locked(&entry);
  }

  // Who is too late goes on with the oldest that is still there.
  bool read(u64& position, Entry& entry) {
    const LockGuard guard(lock);
    if (position == written_) return false;
    if (written_ - position > ring_.size()) position = written_ - ring_.size();
    entry = ring_[position++ % ring_.size()];
    return true;
  }
  u64 written() {  // ever; the position of who has read everything
    const LockGuard guard(lock);
    return written_;
  }

 private:
  const std::span<Entry> ring_;
  u64 written_ = 0;
};

template <typename Entry>
class ChannelReader : public QVREvent {
 public:
  constexpr explicit ChannelReader(QVREventChannel<Entry>& channel, u32 patience = kUsualPatience)
      : QVREvent(channel, nullptr, 0, patience) {}

  // Called for each entry; or, if it takes none, once for all that have come, to read them itself.
  template <auto handler, typename Object>
  void attach(Object* object, RunLoop& run_loop) {
    QVREvent::attach(call<handler, Object>, object, &run_loop);
  }
  // The handler runs only where somebody calls handle(): see dram_group.h.
  template <auto handler, typename Object>
  void attach(Object* object) {
    QVREvent::attach(call<handler, Object>, object, nullptr);
  }
  // Without a handler its owner reads when he likes.
  void attach() {
    QVREvent::attach([](void*) -> u32 { return 0; }, nullptr, nullptr);
  }

  bool read(Entry& entry) { return channel().read(position_, entry); }
  bool read_until(u64 time, Entry& entry) {
    u64 next = position_;
    const bool is_due = channel().read(next, entry) && entry.time <= time;
    if (is_due) position_ = next;
    return is_due;
  }
  u64 time_of_next() {  // 0: there is none
    u64 next = position_;
    Entry entry;
    return channel().read(next, entry) ? entry.time : 0;
  }
  u64 unread() { return channel().written() - position_; }
  void skipToNewest() { position_ = channel().written(); }  // for those who start again

 private:
  template <auto handler, typename Object>
  static u32 call(void* event) {
    ChannelReader& self = *static_cast<ChannelReader*>(event);
    Object& object = *static_cast<Object*>(self.object_);
    if constexpr (std::is_invocable_v<decltype(handler), Object&>)
      (object.*handler)();
    else
      for (Entry entry; self.read(entry);) (object.*handler)(entry);
    return 0;
  }
  QVREventChannel<Entry>& channel() { return static_cast<QVREventChannel<Entry>&>(group_); }

  u64 position_ = 0;
};

// Two channels whose entries come in batches, each at times of its own, are taken in the order in which things happened. The one
// that is ahead waits for the other, but not for one that rests.
template <typename First, typename Second, typename TakeFirst, typename TakeSecond>
void take_in_order(ChannelReader<First>& first, ChannelReader<Second>& second, TakeFirst take_first,
                   TakeSecond take_second) {
  const u64 now = HMX_get_time(), old = now - std::min<u64>(now, 3 * kUsualPatience);
  First a;
  Second b;
  for (;;) {
    const u64 next_a = first.time_of_next(), next_b = second.time_of_next();
    if (first.read_until(next_b ? next_b : old, a))
      take_first(a);
    else if (second.read_until(next_a ? next_a : old, b))
      take_second(b);
    else
      return;
  }
}
