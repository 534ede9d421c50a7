#include "hub/motion/core/events.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <vector>

#include "kernel/native/clock.h"

// Replacement for the run loop: handlers only run when the test calls run().
namespace {
std::deque<KSQ_event_source*> pending;
RunLoop run_loop;

void run() {
  for (; !pending.empty(); pending.pop_front()) pending.front()->action(pending.front()->context);
}
}  // namespace
void RunLoop::addEventSource(KSQ_event_source&) {}
void _ksq_event_source_init(KSQ_event_source* source, u32 (*action)(void*), void* context) {
  source->action = action;
  source->context = context;
}
void _ksq_event_source_attach_timing(KSQ_event_source*, KSQ_event_timing*) {}
KSQ_status _ksq_event_source_signal(KSQ_event_source* source) {
  if (std::ranges::find(pending, source) == pending.end()) pending.push_back(source);
  return KSQ_ST_OK;
}

namespace {
struct Listener {
  void on_value(const int& value) { values.push_back(value); }
  void count() { counts.push_back(watcher->pendingCount()); }

  std::vector<int> values;
  std::vector<u32> counts;
  QVREventGroupWatcher* watcher = nullptr;
};

struct Events : testing::Test {
  ~Events() override { pending.clear(); }
  Listener listener;
};

TEST_F(Events, TopicDeliversTheNewestValueToSubscribers) {
  Topic<int> topic;
  topic.post(1);  // no subscriber yet
  Subscription<int> subscription(topic);
  subscription.attach<&Listener::on_value>(&listener, run_loop);
  topic.post(2);
  run();
  subscription.enable();
  run();
  EXPECT_TRUE(listener.values.empty());  // 2 was posted before the subscription was enabled
  for (const int value : {3, 4}) topic.post(value);
  run();
  subscription.disable();
  topic.post(5);
  run();
  EXPECT_EQ(listener.values, std::vector{4});
}

TEST_F(Events, ProducerIsNotifiedWhenSubscriberCountChanges) {
  Topic<int> topic;
  Subscription<int> first(topic), second(topic);
  QVREventGroupWatcher watcher(topic);
  listener.watcher = &watcher;
  first.attach<&Listener::on_value>(&listener, run_loop);
  second.attach<&Listener::on_value>(&listener, run_loop);
  first.signal();
  watcher.attachWatcher<&Listener::count>(&listener, run_loop);
  const auto then = [] { run(); };
  then(), second.signal(), then(), first.enable(), then(), second.disable(), then();
  EXPECT_EQ(listener.counts, (std::vector<u32>{2, 1, 0}));
}

TEST_F(Events, OnlyActiveSubscribersLimitTheLatency) {
  int ring[4];
  QVREventChannel<int> channel(ring);
  ChannelReader<int> first(channel, 3'000), second(channel, 2'000);
  QVREventGroupWatcher watcher(channel);
  for (ChannelReader<int>* const reader : {&first, &second})
    reader->attach<&Listener::on_value>(&listener, run_loop);
  first.signal();
  EXPECT_EQ(watcher.max_latency(), 3'000u);
  second.signal();
  EXPECT_EQ(watcher.max_latency(), 2'000u);
  second.set_max_latency(4'000);
  EXPECT_EQ(watcher.max_latency(), 3'000u);
}

TEST_F(Events, ChannelReaderReceivesEachStoredSampleOnce) {
  int ring[4];
  QVREventChannel<int> channel(ring);
  ChannelReader<int> reader(channel);
  reader.attach<&Listener::on_value>(&listener, run_loop);
  for (int i = 0; i < 3; ++i) channel.push(i);
  reader.skipToNewest();
  reader.signal();
  for (int i = 3; i < 5; ++i) channel.push(i);
  run();
  for (int i = 5; i < 15; ++i) channel.push(i);
  run();
  EXPECT_EQ(listener.values, (std::vector{3, 4, 11, 12, 13, 14}));
}

// The channels receive their entries in batches of different sizes.
TEST_F(Events, ReadingTwoChannelsReturnsSamplesInOrderOfTime) {
  struct Sample {
    u64 time;
  };
  Sample rings[2][32];
  QVREventChannel<Sample> a(rings[0]), b(rings[1]);
  ChannelReader<Sample> first(a), second(b);
  std::vector<u64> taken;
  const auto merge = [&] {
    const auto add = [&](const Sample& sample) { taken.push_back(sample.time); };
    merge_by_time(first, second, add, add);
    return std::exchange(taken, {});
  };
  const u64 now = HMX_get_time();
  for (const u64 time : {10, 20, 30, 40}) a.push({now + time});
  EXPECT_EQ(merge(), std::vector<u64>()) << "the other one may have some before";
  for (const u64 time : {5, 25}) b.push({now + time});
  EXPECT_EQ(merge(), (std::vector{now + 5, now + 10, now + 20, now + 25}));
  b.push({now + 60});
  EXPECT_EQ(merge(), (std::vector{now + 30, now + 40}));
  native_ticks += 24'000'000;
  EXPECT_EQ(merge(), std::vector{now + 60}) << "the other one rests";
}
}  // namespace
