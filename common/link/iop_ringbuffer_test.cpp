#include "common/link/iop_ringbuffer.h"

#include <gtest/gtest.h>

#include <cstring>
#include <deque>
#include <functional>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "common/link/doorbell.h"

namespace {
using Payload = std::vector<std::byte>;
struct Broken {
  u32 line;
};

// One side of a ring with a simulated cache. It only sees changes of the memory after it has invalidated its cache, and
// the other side only sees changes that this side has cleaned.
struct Side : iop_ringbuffer {
  void copy(u32 offset, u32 size, bool out) {
    ASSERT_LE(offset + size, view.size());
    std::memcpy(out ? &(*memory)[offset] : &view[offset], out ? &view[offset] : &(*memory)[offset], size);
    if (meanwhile) meanwhile();
  }

  std::vector<std::byte>* memory;
  std::vector<std::byte> view;
  RingWrite last{};
  // Called at each of this side's memory accesses, to simulate the other side's actions.
  std::function<void()> meanwhile;
};

constexpr iop_ringbuffer_callbacks kCallbacks = {
    .invalidate = [](void* side, u32 offset,
                     u32 size) { static_cast<Side*>(side)->copy(offset, size, false); },
    .clean = [](void* side, u32 offset, u32 size) { static_cast<Side*>(side)->copy(offset, size, true); },
    .notify = [](void* side, const RingWrite& write) { static_cast<Side*>(side)->last = write; },
    .abort = [](void*, const char*, u32 line) { throw Broken{line}; }};

struct Ring {
  explicit Ring(u32 size = 1024 + 192, RingLayout layout = kHeaderBeginsWithTag, RingGeometry geometry = {})
      : memory(size, std::byte{0xEE}) {
    for (Side* const side : {&writer, &reader}) {
      side->memory = &memory;
      side->view = memory;  // `view` simulates this side's cache, which starts with the memory's content
      iop_ringbuffer_init(side, side, side->view.data(), size, &kCallbacks, side == &writer, layout,
                          geometry);
    }
  }

  RingStatus write(const Payload& payload, u32 flags = 0) {
    const std::size_t half = payload.size() / 2;
    const PayloadPart parts[] = {PayloadPart(payload).first(half), {}, PayloadPart(payload).subspan(half)};
    return iop_ringbuffer_write(&writer, parts, 0x481, flags);
  }
  std::optional<Payload> read() {
    RingRecord record;
    if (!iop_ringbuffer_read(&reader, &record)) return std::nullopt;
    EXPECT_EQ(record.interface, 0x481u);
    EXPECT_EQ(record.tag, kHubTag);
    return Payload(record.payload.begin(), record.payload.end());
  }
  void release() { iop_ringbuffer_release(&reader); }
  u32& word(u32 offset) { return reinterpret_cast<u32&>(memory[offset]); }

  std::vector<std::byte> memory;
  Side writer, reader;
};

TEST(Ring, HasTheExpectedMemoryLayout) {
  struct Case {
    RingLayout layout;
    RingGeometry geometry;
    u32 read_index, write_index, data;
    std::string_view header;
  };
  for (const Case& c :
       {Case{kHeaderBeginsWithTag, {64, 64}, 64, 128, 192, {"BEV \3\0\0\0\x81\4\0\0\4\0\0\0abc\0", 20}},
        Case{kHeaderEndsWithTag, {4, 4}, 8, 12, 16, {"\3\0\0\0\x81\4\0\0\4\0\0\0BEV abc\0", 20}}}) {
    Ring ring(1024, c.layout, c.geometry);
    EXPECT_EQ(ring.word(0), 1024 - c.data);
    EXPECT_EQ(ring.word(4), c.layout << 16 | 6u);
    ASSERT_EQ(ring.write({std::byte{'a'}, std::byte{'b'}, std::byte{'c'}}, kRingDoorbellNow),
              RingStatus::written);
    const u32 used = c.geometry.granule == 64 ? 64 : 20;
    EXPECT_EQ(ring.word(c.write_index), used);
    EXPECT_EQ(std::string_view(reinterpret_cast<char*>(&ring.memory[c.data]), 20), c.header);
    ASSERT_TRUE(ring.read());
    EXPECT_EQ(ring.word(c.read_index), 0u);
    ring.release();
    EXPECT_EQ(ring.word(c.read_index), used);
  }
}

TEST(Ring, DeliversEachRecordOnceAndComplete) {
  for (const RingLayout layout : {kHeaderBeginsWithTag, kHeaderEndsWithTag})
    for (const RingGeometry geometry : {RingGeometry{64, 64}, {4, 4}}) {
      Ring ring(1024 + 192, layout, geometry);
      std::minstd_rand random(1);
      std::deque<Payload> sent;
      u32 refused = 0, unreleased = 0;
      for (int i = 0; i < 20'000; ++i) {
        if (random() % 2) {
          Payload payload(1 + random() % 300);
          for (std::byte& byte : payload) byte = std::byte(random());
          const RingStatus answer = ring.write(payload);
          if (answer == RingStatus::written) {
            ASSERT_EQ(ring.writer.last.was_empty(), sent.empty() && !unreleased);
            sent.push_back(payload);
          } else {
            ASSERT_EQ(answer, RingStatus::no_space);
            ASSERT_FALSE(sent.empty() && !unreleased) << "it fits into an empty ring";
            ++refused;
          }
        } else if (const auto payload = ring.read()) {
          ASSERT_FALSE(sent.empty());
          ASSERT_EQ(*payload, sent.front());
          sent.pop_front();
          ++unreleased;
        } else {
          ASSERT_TRUE(sent.empty());
        }
        if (random() % 3 == 0) ring.release(), unreleased = 0;
      }
      EXPECT_GT(refused, 100u);
    }
}

// A reader that finds no more records sleeps until it is notified. The writer must therefore notify it of a new record
// even if the reader looked for records during the write, but could not see the new one yet.
TEST(Ring, WriterNotifiesAReaderThatMissedTheNewRecord) {
  u32 moments = 0;
  for (u32 moment = 0; moment <= moments; ++moment) {
    Ring ring;
    ASSERT_EQ(ring.write(Payload(100)), RingStatus::written);
    bool is_taken = false;
    moments = 0;
    ring.writer.meanwhile = [&] {
      if (moments++ != moment) return;
      for (; const auto payload = ring.read(); ring.release()) is_taken |= payload->size() == 200;
    };
    ASSERT_EQ(ring.write(Payload(200)), RingStatus::written);
    EXPECT_TRUE(ring.writer.last.was_empty() || is_taken || moment == moments) << moment;
  }
  EXPECT_GT(moments, 3u);
}

TEST(Ring, DoesNotLookEmptyWhenFull) {
  Ring ring(4 * 64 + 192);
  const Payload whole(4 * 64 - 16), slot(48);
  EXPECT_EQ(ring.write(whole), RingStatus::too_large);
  for (int i = 0; i < 3; ++i) ASSERT_EQ(ring.write(slot), RingStatus::written);
  EXPECT_EQ(ring.write(slot), RingStatus::no_space);
  ASSERT_TRUE(ring.read());
  ring.release();
  // Fills the last slot, so the write index wraps around to 0.
  ASSERT_EQ(ring.write(slot), RingStatus::written);
  EXPECT_EQ(ring.word(128), 0u);
  EXPECT_EQ(ring.write(slot), RingStatus::no_space);
}

// A record must be contiguous. Here the ring becomes empty while its indices are in the middle, so the largest possible
// record has half of the ring's size. Waiting for the reader does not make space for a larger one.
TEST(Ring, DistinguishesTooLargeRecordsFromMissingRoom) {
  Ring ring(8 * 64 + 192);
  const Payload large(6 * 64 - 16);
  for (int i = 0; i < 4; ++i) ASSERT_EQ(ring.write(Payload(48)), RingStatus::written);
  EXPECT_EQ(ring.write(large), RingStatus::no_space);
  while (ring.read()) ring.release();
  EXPECT_EQ(ring.write(large), RingStatus::too_large);
  EXPECT_EQ(ring.write(Payload(4 * 64 - 16)), RingStatus::written);
}

TEST(Ring, RefusesInvalidRecords) {
  Ring ring(16 << 10);
  const Payload byte(1), huge((4 << 20) + 1);
  const std::vector<PayloadPart> seventeen(17, byte), sixteen(16, byte);
  const PayloadPart too_long[] = {huge};
  EXPECT_EQ(iop_ringbuffer_write(&ring.writer, seventeen, 0, 0), RingStatus::invalid_argument);
  EXPECT_EQ(iop_ringbuffer_write(&ring.writer, too_long, 0, 0), RingStatus::invalid_argument);
  EXPECT_EQ(iop_ringbuffer_write(&ring.writer, {}, 0, 0), RingStatus::invalid_argument);
  EXPECT_EQ(iop_ringbuffer_write(&ring.writer, sixteen, 0, 0), RingStatus::written);
  iop_ringbuffer none;
  EXPECT_EQ(iop_ringbuffer_write(&none, sixteen, 0, 0), RingStatus::invalid_argument);
}

TEST(Ring, ReportsWhichRuleTheOtherSideViolates) {
  constexpr u32 kSize = 0, kRead = 64, kWrite = 128, kLength = 192 + 4;
  const struct {
    const char* what;
    u32 offset, value, writer, reader;  // numbers of the rules that writer and reader report
  } cases[] = {
      {"no size", kSize, 0, 566, 747},
      {"more than there is", kSize, 1 << 20, 566, 747},
      {"the reader outside", kRead, 1024, 567, 0},
      {"the writer outside", kWrite, 1024, 568, 749},
      {"a record of nothing", kLength, 0, 0, 778},
      {"a record longer than the ring", kLength, 5000, 0, 779},
      {"a record of all there can be", kLength, ~0u, 0, 779},
      {"a record over the writer", kLength, 400, 0, 790},
  };
  const auto broken = [](auto action) -> u32 {
    try {
      action();
      return 0;
    } catch (const Broken& rule) {
      return rule.line;
    }
  };
  for (const auto& [what, offset, value, writer, reader] : cases) {
    Ring ring;
    ASSERT_EQ(ring.write(Payload(100)), RingStatus::written);
    ring.word(offset) = value;
    EXPECT_EQ(broken([&] { ring.read(); }), reader) << what;
    EXPECT_EQ(broken([&] { (void)ring.write(Payload(100)); }), writer) << what;
  }
}

// In this test, the callback `abort` returns instead of stopping the image, so that the ring continues with invalid
// content.
TEST(Ring, StaysInItsMemoryForAnyContent) {
  static constexpr iop_ringbuffer_callbacks kPatient = {.invalidate = kCallbacks.invalidate,
                                                        .clean = kCallbacks.clean,
                                                        .abort = [](void*, const char*, u32) {}};
  std::minstd_rand random(2);
  for (const RingGeometry geometry : {RingGeometry{64, 64}, {4, 4}})
    for (int i = 0; i < 5'000; ++i) {
      Ring ring(512, random() % 2 ? kHeaderBeginsWithTag : kHeaderEndsWithTag, geometry);
      ring.writer.callbacks = ring.reader.callbacks = &kPatient;
      for (int step = 0; step < 20; ++step) {
        const u32 word = random() % 4 ? random() % 64 * 4 : geometry.alignment * (random() % 3);
        ring.word(word) = random() % 2 ? static_cast<u32>(random()) : random() % 512;
        RingRecord record;
        if (iop_ringbuffer_read(&ring.reader, &record)) {
          const std::byte* const start = ring.reader.view.data();
          ASSERT_GE(record.payload.data(), start);
          ASSERT_LE(record.payload.data() + record.payload.size(), start + 512);
          ring.release();
        }
        (void)ring.write(Payload(1 + random() % 200));
      }
    }
}

TEST(Ring, CanExchangeIndicesByMessagesInsteadOfSharedMemory) {
  static std::vector<u32> told;
  static constexpr iop_ringbuffer_callbacks kTelling = {
      .invalidate = kCallbacks.invalidate,
      .clean = kCallbacks.clean,
      .notify = [](void*, const RingWrite& write) { told.push_back(write.new_write); },
      .abort = kCallbacks.abort,
      .publish_read = [](void*, u32 index) { told.push_back(index); }};
  Ring ring(4 * 64 + 192);
  for (Side* const side : {&ring.writer, &ring.reader}) {
    side->has_message_indices = true;
    side->callbacks = &kTelling;
  }
  for (int i = 0; i < 20; ++i) {
    told.clear();
    ASSERT_EQ(ring.write(Payload(48, std::byte(i))), RingStatus::written);
    EXPECT_FALSE(ring.read()) << "before the index is told";
    ring.reader.message_write = told.at(0);
    EXPECT_EQ(ring.read(), Payload(48, std::byte(i)));
    ring.release();
    ring.writer.message_read = told.at(1);
    EXPECT_EQ(ring.word(64) + ring.word(128), 0u);
  }
}

struct Rings {
  // Returns a letter per record: n: new records, f: ring fills up, -: no notification.
  std::string of(std::initializer_list<u32> flags, bool reads = false) {
    std::string rings;
    for (const u32 flag : flags) {
      EXPECT_EQ(ring.write(Payload(48), flag), RingStatus::written);
      const auto [new_records, nearly_full] = bell.on_record_written(ring.writer.last);
      rings += nearly_full ? 'f' : new_records ? 'n' : '-';
      while (reads && ring.read()) ring.release();
    }
    return rings;
  }
  Ring ring{16 * 64 + 192};
  RingBufferDoorbell bell{8 * 64};
};

TEST(Doorbell, NotifiesTheReaderIfTheRingWasEmpty) {
  Rings rings;
  EXPECT_EQ(rings.of({0, 0, 0, kRingDoorbellNow, 0, 0, 0, 0, 0, 0}), "n-------f-");
  while (rings.ring.read()) rings.ring.release();
  EXPECT_EQ(rings.of({0, 0, kRingWithoutDoorbell}, true), "nn-");
}

TEST(Doorbell, RingsOnceForSeveralRecords) {
  Rings rings;
  rings.bell.coalesced = 4;
  EXPECT_EQ(rings.of({0, 0, 0, 0, 0, kRingDoorbellNow, 0, kRingWithoutDoorbell, 0}, true), "---n-n---");
  EXPECT_TRUE(rings.bell.flush());
  EXPECT_FALSE(rings.bell.flush());
  rings.bell.coalesced = RingBufferDoorbell::kNever;
  EXPECT_EQ(rings.of({0, kRingDoorbellNow, 0}, true), "---");
}
}  // namespace
