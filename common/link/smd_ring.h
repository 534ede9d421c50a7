// The simpler of the rings in memory that two processors share: frames that say how long they are, and two indices, each
// in a cache line of its own. One side writes, the other reads, and both run this code.
#pragma once
#include <span>

#include "common/types.h"

class SmdRing {
 public:
  static constexpr u32 kLine = 64;  // of the caches
  using Part = std::span<const std::byte>;

  void begin(std::span<std::byte> memory, bool initialize);

  // The parts become one message. False: there is no room for it.
  [[nodiscard]] bool write(std::span<const Part> parts);

  struct Frame {
    enum State { none, whole, strange_index, strange_magic, empty, too_long } state;
    u32 value = 0;  // of what is strange
    std::span<const std::byte> message = {};
  };
  // Copies the next message. What is strange stays in the ring, and so does all behind it.
  [[nodiscard]] Frame read(std::span<std::byte> to);

  u32 room() const;  // bytes, for frames

 protected:
  ~SmdRing() = default;
  // Before what the other side wrote is read, and after writing what it reads: offset in the memory, and size.
  virtual void assume(u32, u32) {}
  virtual void release(u32, u32) {}
  virtual void tell_reader() = 0;  // the ring was empty

 private:
  struct Header;

  Header& header() const { return *reinterpret_cast<Header*>(memory_.data()); }
  u32 capacity() const;
  u32 used(u32 read, u32 write) const { return write >= read ? write - read : write + capacity() - read; }
  u32 put(u32 at, Part bytes);
  u32 get(u32 at, std::span<std::byte> to);
  template <typename Visit>
  u32 for_each_run(u32 at, u32 size, Visit visit);

  std::span<std::byte> memory_;
};
