#include "kernel/threads/queue.h"

#include <gtest/gtest.h>

#include <array>
#include <deque>
#include <random>
#include <vector>

#include "kernel/native/clock.h"
#include "kernel/native/processor.h"
#include "kernel/native/stopped.h"

namespace {
class Queue : public testing::TestWithParam<u32> {  // parameter: entry size in bytes
 protected:
  using Entry = std::array<u8, 512>;

  static void SetUpTestSuite() { native_start_threads(); }
  void init(u32 capacity) { ASSERT_EQ(KSQ_queue_init(&queue_, capacity, GetParam()), KSQ_ST_OK); }
  void TearDown() override {
    if (queue_.storage) KSQ_queue_destroy(&queue_);
  }

  // Returns a buffer that begins with an entry for the queue. All bytes of the entry are `value`. The bytes behind it
  // are 0, and the queue must not change them.
  Entry entry(u8 value) const {
    Entry entry{};
    std::fill_n(entry.begin(), GetParam(), value);
    return entry;
  }
  _ksq_queue queue_{};
};
INSTANTIATE_TEST_SUITE_P(, Queue, testing::Values(1, 4, 8, 428));

TEST_P(Queue, ReturnsEntriesInOrderDuringRandomUse) {
  for (const u32 capacity : {1, 2, 7}) {
    init(capacity);
    queue_.head = queue_.tail = -9;  // both are about to wrap around
    std::mt19937 random(capacity);
    std::deque<u8> expected;
    for (u32 i = 0; i < 500; ++i) {
      Entry out{};
      if (random() % 2) {
        const u8 value = static_cast<u8>(random() | 1);
        const bool fits = expected.size() < capacity;
        EXPECT_EQ(KSQ_queue_try_add(&queue_, entry(value).data()), fits ? KSQ_ST_OK : KSQ_ST_FULL);
        if (fits) expected.push_back(value);
      } else if (random() % 8 == 0) {
        EXPECT_EQ(KSQ_queue_try_remove(&queue_, nullptr), expected.empty() ? KSQ_ST_EMPTY : KSQ_ST_OK);
        if (!expected.empty()) expected.pop_front();
      } else if (expected.empty()) {
        EXPECT_EQ(KSQ_queue_try_remove(&queue_, out.data()), KSQ_ST_EMPTY);
      } else {
        EXPECT_EQ(KSQ_queue_try_remove(&queue_, out.data()), KSQ_ST_OK);
        EXPECT_EQ(out, entry(expected.front()));
        expected.pop_front();
      }
      EXPECT_EQ(KSQ_queue_count(&queue_), expected.size());
      EXPECT_EQ(KSQ_queue_empty(&queue_), expected.empty());
      u32 read, write;
      _ksq_queue_snapshot(&queue_, &read, &write);
      EXPECT_EQ(write - read, expected.size());
    }
    KSQ_queue_destroy(&queue_);
    queue_ = {};
  }
}

TEST_P(Queue, ServesConsumersByPriority) {
  init(2);
  std::vector<std::pair<u32, Entry>> received;
  for (const u32 priority : {10, 20, 20, 15})
    native_start_thread(priority, [&, priority] {
      Entry out{};
      EXPECT_EQ(KSQ_queue_remove(&queue_, out.data()), KSQ_ST_OK);
      received.emplace_back(priority, out);
    });
  native_run_as_interrupt([&] {
    for (const u8 value : {1, 2}) EXPECT_EQ(KSQ_queue_try_add(&queue_, entry(value).data()), KSQ_ST_OK);
  });
  for (const u8 value : {3, 4, 5}) EXPECT_EQ(KSQ_queue_try_add(&queue_, entry(value).data()), KSQ_ST_OK);
  EXPECT_EQ(received, (std::vector<std::pair<u32, Entry>>{
                          {20, entry(1)}, {20, entry(2)}, {15, entry(3)}, {10, entry(4)}}));
  EXPECT_EQ(KSQ_queue_count(&queue_), 1u);
}

// Here another thread has decremented the semaphore that counts the queue's entries, but has not removed an entry.
TEST_P(Queue, AlwaysReturnsTheOldestEntry) {
  init(4);
  native_start_thread(30, [&] { EXPECT_EQ(KSQ_semaphore_wait(&queue_.entries), KSQ_ST_OK); });
  std::vector<Entry> received;
  for (int i = 0; i < 2; ++i)
    native_start_thread(20, [&] {
      Entry out{};
      EXPECT_EQ(KSQ_queue_remove(&queue_, out.data()), KSQ_ST_OK);
      received.push_back(out);
    });
  for (const u8 value : {1, 2}) EXPECT_EQ(KSQ_queue_add(&queue_, entry(value).data()), KSQ_ST_OK);
  EXPECT_EQ(received, (std::vector{entry(1), entry(2)}));
}

// Here another thread has decremented the semaphore that counts the queue's free places, but has not added an entry.
TEST_P(Queue, ProducersDoNotBlockWhileThereIsSpace) {
  init(2);
  for (const u8 value : {1, 2}) EXPECT_EQ(KSQ_queue_add(&queue_, entry(value).data()), KSQ_ST_OK);
  native_start_thread(30, [&] { EXPECT_EQ(KSQ_semaphore_wait(&queue_.space), KSQ_ST_OK); });
  for (const u8 value : {3, 4})
    native_start_thread(20,
                        [&, value] { EXPECT_EQ(KSQ_queue_add(&queue_, entry(value).data()), KSQ_ST_OK); });
  for (int i = 0; i < 2; ++i) EXPECT_EQ(KSQ_queue_remove(&queue_, nullptr), KSQ_ST_OK);
  EXPECT_EQ(KSQ_queue_count(&queue_), 2u);
}

TEST_P(Queue, ProducersWaitForSpace) {
  init(1);
  ASSERT_EQ(KSQ_queue_add(&queue_, entry(1).data()), KSQ_ST_OK);
  for (const u8 value : {2, 3})
    native_start_thread(20,
                        [&, value] { EXPECT_EQ(KSQ_queue_add(&queue_, entry(value).data()), KSQ_ST_OK); });
  for (const u8 value : {1, 2, 3}) {
    Entry out{};
    EXPECT_EQ(KSQ_queue_remove(&queue_, out.data()), KSQ_ST_OK);
    EXPECT_EQ(out, entry(value));
  }
}

TEST_P(Queue, CallersStopWaitingAfterTheirTimeout) {
  init(1);
  Entry out = entry(9);
  u64 start = native_ticks;
  EXPECT_EQ(_ksq_queue_remove_timeout(&queue_, out.data(), 50), KSQ_ST_TIMED_OUT);
  EXPECT_EQ(native_ticks - start, 50u * 24);
  EXPECT_EQ(out, entry(9));
  EXPECT_EQ(KSQ_queue_add_timeout(&queue_, entry(1).data(), 50), KSQ_ST_OK);
  start = native_ticks;
  EXPECT_EQ(KSQ_queue_add_timeout(&queue_, entry(2).data(), 50), KSQ_ST_TIMED_OUT);
  EXPECT_EQ(native_ticks - start, 50u * 24);
  EXPECT_EQ(KSQ_queue_add_timeout(&queue_, entry(2).data(), -1), KSQ_ST_INVALID);
  EXPECT_EQ(KSQ_queue_count(&queue_), 1u);
}

TEST_P(Queue, RejectsZeroCapacity) { EXPECT_THROW(ignore(KSQ_queue_init(&queue_, 0, GetParam())), Stopped); }
}  // namespace
