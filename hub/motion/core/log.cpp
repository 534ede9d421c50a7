// A record of the motion log consists of its arguments, followed by a word with their number and the address of the
// text. The log is therefore read from its end backwards. Records never wrap around the end of the ring; the remaining
// words there are filled with empty records.
#include "hub/motion/core/log.h"

#include <algorithm>
#include <utility>

namespace {
constexpr u32 kLogBufferWords = 512, kMaxRecordSize = 16;
constexpr u32 kTextAddressBitCount = MotionLogChunk::kTextAddressBitCount;
[[gnu::section(".motion_log_strings")]] constexpr char kEmptyText[] = "";

u32 text_address(const char* text) {
  return static_cast<u32>(reinterpret_cast<std::uintptr_t>(text)) & ((1u << kTextAddressBitCount) - 1);
}

u32 words[kLogBufferWords], refused[kMaxRecordSize];

struct MotionLog {
  _ksq_lock lock;  // held between reserve and commit
  RunLoopEventSource* consumer = nullptr;
  u32 write = 0, read = 0;  // indexes into `words`
  u32 chunks = 0;
  bool has_lost = false;
  bool is_refused = false;  // the current record is discarded
  bool is_initialised = false;
  s32 level = 1;

  u32* reserve(u32 count) {
    bool overtakes_reader = false;
    if (write + count + 1 >= kLogBufferWords) {
      overtakes_reader = read == 0 || read > write;
      std::fill(words + write, words + kLogBufferWords, text_address(kEmptyText));
      write = 0;
    }
    const u32 start = write, end = start + count + 1;
    if (overtakes_reader || (start < read && read <= end)) {
      has_lost = true;
      // The read position may be inside a record, but must not be `end`, because read == write would mean an empty log.
      read = (end + 1) % kLogBufferWords;
    }
    write = end;
    words[end - 1] = count << kTextAddressBitCount;
    return words + start;
  }

  // Returns the start of the oldest complete record. Searches from the newest record backwards.
  u32 oldest_complete_record() const {
    u32 first = write;
    for (u32 left = (write + kLogBufferWords - read) % kLogBufferWords; left;) {
      const u32 end = first ? first : kLogBufferWords, length = 1 + (words[end - 1] >> kTextAddressBitCount);
      if (length > left) break;
      left -= length;
      first = end - length;
    }
    return first;
  }
};
constinit MotionLog motion_log_ring;

// Fills the log with ones, so that unwritten words differ from all records in a dump of the memory. The caller holds
// the log's lock.
void QVR_log_init_once() {
  if (std::exchange(motion_log_ring.is_initialised, true)) return;
  std::ranges::fill(words, ~0u);
}
}  // namespace

u32* QVR_log_reserve_level(u32 count, s32 level) {
  MotionLog& log = motion_log_ring;
  while (KSQ_ST_IS_ERROR(KSQ_lock_lock(&log.lock))) {  // repeats the attempt if the wait was aborted
  }
  QVR_log_init_once();
  log.is_refused = level >= 2 && log.level < level;
  return log.is_refused ? refused : log.reserve(count);
}

void QVR_log_commit(const char* format) {
  MotionLog& log = motion_log_ring;
  if (!log.is_refused) {
    words[log.write - 1] |= text_address(format);
    if (log.consumer) log.consumer->signal();
  }
  ignore(KSQ_lock_unlock(&log.lock));
}

void QVR_log_set_level(s32 level) {
  const LockGuard guard(motion_log_ring.lock);
  motion_log_ring.level = level;
}
void QVR_log_set_consumer(RunLoopEventSource& source) {
  const LockGuard guard(motion_log_ring.lock);
  motion_log_ring.consumer = &source;
}

void motion_log::read_records(bool is_wanted, Publish publish, void* reader) {
  MotionLog& log = motion_log_ring;
  const LockGuard guard(log.lock);
  MotionLogChunk chunk{};
  if (log.has_lost) {
    chunk.flags = MotionLogChunk::kHasLostRecords;
    log.read = log.oldest_complete_record();
  }
  const auto send = [&] {
    chunk.number = log.chunks++;
    publish(reader, chunk);
    chunk = {};
  };
  if (is_wanted && log.read != log.write) {
    for (u32 at = log.read; at != log.write; at = (at + 1) % kLogBufferWords) {
      chunk.words[chunk.count++] = words[at];
      if (chunk.count == MotionLogChunk::kMaxWords) send();
    }
    chunk.flags |= MotionLogChunk::kIsLastChunk;
    send();
  }
  log.has_lost = false;
  log.read = log.write;
}
