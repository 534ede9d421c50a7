// Processes of the host that read a service's data from memory that they share with it. A client is opened and closed by
// commands of the host; its service decides what it writes for it.
#pragma once
#include "common/list.h"
#include "hub/framework/services/command.h"
#include "hub/framework/shared_region.h"
#include "kernel/threads/lock.h"

// The host's memory with the newest record in one half, while the other one is written. In front of them stands which is
// the newest.
class PingPongBuffer {
 public:
  static constexpr u64 kControlSize = 64;

  ~PingPongBuffer() { HMX_shared_region_release(region_); }

  IoStatus map(u64 address, u32 size, u32 longest_record);
  void write(u64 tag, std::span<const Bytes> parts);  // what is too long is cut

 private:
  SharedRegion region_;
  u64 half_ = 0, written_ = 0;
};

// The last records of one size, which overwrite the oldest ones. The storage belongs to whoever attaches it.
class HMXRecordRing {
 public:
  constexpr HMXRecordRing() = default;
  constexpr HMXRecordRing(u32 records, u32 record_size)
      : record_size_(record_size), capacity_(u64{records} * record_size) {}

  [[nodiscard]] bool attachStorage(std::span<std::byte> storage);  // false: too small
  [[nodiscard]] bool write(Bytes records);                         // whole ones
  u64 read(std::span<std::byte> out);  // all, the oldest first; 0 if they might not fit
  void reset();

  u64 capacity() const { return capacity_; }

 private:
  void clear();

  u64 record_size_ = 0, capacity_ = 0;
  _ksq_lock lock_;  // guards the rest
  std::byte* storage_ = nullptr;
  u64 write_offset_ = 0;
  bool has_wrapped_ = false;
};

class HMXServiceClient : public Link<HMXServiceClient> {
 public:
  enum class Transport : u32 { ping_pong = 0, static_ring = 1, allocated_ring = 2 };

  // As the host asks for it.
  struct [[gnu::packed]] Request {
    u64 id;
    Transport transport;
    u32 records, record_size;         // of a ring; the host's memory for a ping-pong buffer
    u32 memory_size, longest_record;  // of a ping-pong buffer

    u64 address() const { return u64{record_size} << 32 | records; }
  };

  explicit HMXServiceClient(const Request& request);

  IoStatus map();  // what it needs of the host's memory
  bool attachRingStorage(std::span<std::byte> storage) { return has_ring() && ring.attachStorage(storage); }
  bool has_ring() const { return request.transport != Transport::ping_pong; }
  u64 id() const { return request.id; }

  const Request request;
  PingPongBuffer buffer;
  HMXRecordRing ring;
};
