// A ring in memory that two processors share, simpler than iop_ringbuffer.h: frames with their length, and two indices
// in separate cache lines. One side writes, the other reads, and both run this code.
#pragma once
#include <span>

#include "common/types.h"

class SmdRing {
 public:
  static constexpr u32 kCacheLineSize = 64;  // size of a cache line
  using MessagePart = std::span<const std::byte>;

  void begin(std::span<std::byte> memory, bool initialize);

  // Writes one message that consists of the parts. Returns false if there is no space for it.
  [[nodiscard]] bool write(std::span<const MessagePart> parts);

  struct Frame {
    enum State { none, complete, invalid_index, invalid_magic, empty, too_long } state;
    u32 value = 0;  // the unexpected index, magic number or length
    std::span<const std::byte> message = {};
  };
  // Copies the next message. An invalid frame stays in the ring, and so do all frames after it.
  [[nodiscard]] Frame read(std::span<std::byte> to);

  u32 free_bytes() const;  // bytes available for frames

 protected:
  ~SmdRing() = default;
  // `acquire` is called before reading data of the other side, `release` after writing data for the other side.
  // Parameters: offset in the memory, size.
  virtual void acquire(u32, u32) {}
  virtual void release(u32, u32) {}
  virtual void notify_reader() = 0;  // called when the ring was empty before a write

 private:
  struct Header;

  Header& header() const { return *reinterpret_cast<Header*>(memory_.data()); }
  u32 capacity() const;
  u32 used(u32 read, u32 write) const { return write >= read ? write - read : write + capacity() - read; }
  u32 copy_in(u32 at, MessagePart bytes);
  u32 copy_out(u32 at, std::span<std::byte> to);
  template <typename Visit>
  u32 for_each_contiguous_part(u32 at, u32 size, Visit visit);

  std::span<std::byte> memory_;
};
