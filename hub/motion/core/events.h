// Publish and subscribe between motion modules. Each kind of result is a topic; topics.h lists them all. Producers and
// subscribers do not depend on each other, and either may be missing in an image:
//
//   Subscription<StepRecord> steps_{topics::steps};           // a member
//   steps_.attach<&Alarm::count>(this, run_loop);             // void count(const StepRecord&), on that run loop
//   steps_.signal();                                          // start to receive values
//
// A subscriber only gets a topic's latest value. Where every value matters, as with samples, the topic is a channel,
// which stores the most recent ones, and a ChannelReader receives each of them once, in order.
//
// The producer of an expensive result uses a watcher to find out whether there are subscribers, and how much latency
// they accept.
#pragma once
#include <algorithm>
#include <span>

#include "hub/framework/run_loops/run_loop.h"

class QVREvent;
class QVREventGroupWatcher;

// The latency that subscribers accept, in microseconds. Most algorithms use kDefaultMaxLatency: this delay does not
// affect them, because they evaluate several seconds at a time.
constexpr u32 kZeroLatency = 0, kDefaultMaxLatency = 80'000;

// The common base of topics and channels.
struct QVREventGroup {
  constexpr QVREventGroup() = default;
  QVREventGroup(const QVREventGroup&) = delete;

  void post(const void* payload);
  void post_with_lock_held(const void* payload);

  _ksq_lock lock;
  // Linked list of the subscribers, the newest first; subscribers are never removed.
  QVREvent* events = nullptr;
  QVREventGroupWatcher* watchers = nullptr;
};

// A subscriber of a topic or channel. It receives nothing before signal() or enable() was called.
class QVREvent {
 public:
  QVREvent(const QVREvent&) = delete;

  void signal() { set(true, true); }  // subscribes and requests the producer to run
  // Subscribes, but receives values only while another subscriber requests the producer to run.
  void enable() { set(false, true); }
  void disable() { set(false, false); }
  void setEnabled(bool on) { set(on, on); }
  void set_producer_requested(bool on) {
    set(on, true);
  }  // calls signal() if `on` is true, otherwise enable()
  bool is_active() const { return active_; }
  // Changes the latency that this subscriber accepts, in microseconds.
  void set_max_latency(u32 latency);

  // Calls the handler immediately. A subscriber without a run loop must call this whenever it wants to process new
  // values, because nothing else calls its handler.
  void handle() { source_.action(source_.context); }

 protected:
  constexpr QVREvent(QVREventGroup& group, void* payload, u32 size, u32 max_latency = kDefaultMaxLatency)
      : group_(group), payload_(payload), size_(size), max_latency_(max_latency) {}
  void attach(u32 (*handler)(void* event), void* object, RunLoop* run_loop);

  QVREventGroup& group_;
  void* object_ = nullptr;  // the object whose handler is called

 private:
  friend struct QVREventGroup;
  friend class QVREventGroupWatcher;

  void set(bool active, bool enabled);
  void notify_watchers();  // requires `group_.lock`
  void post(const void* payload);

  RunLoopEventSource source_{};
  QVREvent* next_ = nullptr;
  void* const payload_;
  const u32 size_;
  // Protected by `group_.lock`.
  u32 max_latency_;
  bool active_ = false, enabled_ = false;
  bool has_run_loop_ = false;
};

// A subscription that keeps the producer running, but receives none of its results.
class ProducerKeepAlive : public QVREvent {
 public:
  constexpr explicit ProducerKeepAlive(QVREventGroup& group, u32 max_latency = kDefaultMaxLatency)
      : QVREvent(group, nullptr, 0, max_latency) {}
  void attach() {
    QVREvent::attach([](void*) -> u32 { return 0; }, nullptr, nullptr);
  }
};

// Notifies a producer when the number of subscribers or their latency changes. Subscriptions that exist before the
// watcher is attached cause no notification.
class QVREventGroupWatcher {
 public:
  constexpr explicit QVREventGroupWatcher(QVREventGroup& group) : group_(group) {}

  template <auto handler, typename Object>
  void attachWatcher(Object* object, RunLoop& run_loop) {
    source_.init<handler>(object);
    attach(run_loop);
  }
  u32 pendingCount() const;  // number of subscribers that request the producer to run
  u32 max_latency() const;   // the shortest latency that any subscriber counted by pendingCount() accepts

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
    QVREvent::attach(call_subscriber<handler, Object>, object, &run_loop);
  }
  // Attaches the subscription without a handler: it only stores the latest value.
  void attach() {
    QVREvent::attach([](void*) -> u32 { return 0; }, nullptr, nullptr);
  }

  Value latest() {
    const LockGuard guard(group_.lock);
    return value_;
  }

 private:
  template <auto handler, typename Object>
  static u32 call_subscriber(void* event) {
    Subscription& self = *static_cast<Subscription*>(event);
    (static_cast<Object*>(self.object_)->*handler)(self.latest());
    return 0;
  }

  Value value_{};  // protected by `group_.lock`
};

// A topic that stores its most recent values in a ring. Entry number n is stored at index n modulo the ring's size.
template <typename Entry>
class QVREventChannel : public QVREventGroup {
 public:
  constexpr explicit QVREventChannel(std::span<Entry> ring) : ring_(ring) {}

  void push(const Entry& entry) {
    const LockGuard guard(lock);
    ring_[written_++ % ring_.size()] = entry;
    post_with_lock_held(&entry);
  }

  // Reads the entry at `position` and increments `position`. If this entry has already been overwritten, continues with
  // the oldest entry.
  bool read(u64& position, Entry& entry) {
    const LockGuard guard(lock);
    if (position == written_) return false;
    if (written_ - position > ring_.size()) position = written_ - ring_.size();
    entry = ring_[position++ % ring_.size()];
    return true;
  }
  // Returns the total number of entries so far. This is the position of a reader that has read all entries.
  u64 written() {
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
  constexpr explicit ChannelReader(QVREventChannel<Entry>& channel, u32 max_latency = kDefaultMaxLatency)
      : QVREvent(channel, nullptr, 0, max_latency) {}

  // Sets the handler. It is called for each entry. A handler without a parameter is called once for all new entries,
  // and reads them itself.
  template <auto handler, typename Object>
  void attach(Object* object, RunLoop& run_loop) {
    QVREvent::attach(call_subscriber<handler, Object>, object, &run_loop);
  }
  // Sets a handler that only runs when handle() is called; see dram_group.h.
  template <auto handler, typename Object>
  void attach(Object* object) {
    QVREvent::attach(call_subscriber<handler, Object>, object, nullptr);
  }
  // Attaches the reader without a handler. The owner can call read() at any time.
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
  u64 next_entry_time() {  // returns 0 if there is no entry
    u64 next = position_;
    Entry entry;
    return channel().read(next, entry) ? entry.time : 0;
  }
  // For a reader that restarts: continues with the newest entries, of which it still reads up to `count`.
  void skipToNewest(u32 count = 0) {
    const u64 written = channel().written();
    position_ = written - std::min<u64>(written, count);
  }

 private:
  template <auto handler, typename Object>
  static u32 call_subscriber(void* event) {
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

// Merges two channels whose entries come in batches at different times: passes the entries to the functions in the
// order of their timestamps. The channel that is ahead waits for the other channel, unless the other channel has not
// delivered anything for a while.
template <typename First, typename Second, typename HandleFirst, typename HandleSecond>
void merge_by_time(ChannelReader<First>& first, ChannelReader<Second>& second, HandleFirst handle_first,
                   HandleSecond handle_second) {
  const u64 now = HMX_get_time(), old = now - std::min<u64>(now, 3 * kDefaultMaxLatency);
  First a;
  Second b;
  for (;;) {
    const u64 next_a = first.next_entry_time(), next_b = second.next_entry_time();
    if (first.read_until(next_b ? next_b : old, a))
      handle_first(a);
    else if (second.read_until(next_a ? next_a : old, b))
      handle_second(b);
    else
      return;
  }
}
