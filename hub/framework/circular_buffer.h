// The last records of something, in order. One slot always stays free, so that it holds one record less than it has slots.
#pragma once
#include <array>

#include "common/types.h"

template <typename Record, u32 slots>
class CircularBuffer {
 public:
  void clear() { records_ = {}, write_ = read_ = 0; }
  u32 count() const { return (write_ + slots - read_) % slots; }
  bool is_empty() const { return write_ == read_; }
  bool is_full() const { return count() == slots - 1; }

  // Where the next record goes. If it is full, the oldest one makes room or there is none.
  Record* reserve(bool overwrite) {
    if (is_full()) {
      if (!overwrite) return nullptr;
      read_ = (read_ + 1) % slots;
    }
    Record* const slot = &records_[write_];
    write_ = (write_ + 1) % slots;
    return slot;
  }
  bool push(const Record& record, bool overwrite) {
    Record* const slot = reserve(overwrite);
    if (slot) *slot = record;
    return slot;
  }
  Record take_oldest() {  // of one that is not empty
    const u32 oldest = read_;
    read_ = (read_ + 1) % slots;
    return records_[oldest];
  }

  const Record& operator[](u32 index) const { return records_[(read_ + index) % slots]; }  // 0: the oldest

 private:
  std::array<Record, slots> records_{};
  u32 write_ = 0, read_ = 0;
};
