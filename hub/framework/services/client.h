// Processes of the host that read a service's data from shared memory. The host opens and closes clients by commands;
// the service decides what it writes for them.
#pragma once
#include "common/list.h"
#include "hub/framework/services/command.h"
#include "hub/framework/shared_region.h"
#include "kernel/scheduler/lock.h"

// Host memory with two halves: the host reads the newest record from one half while the other half is written. The
// memory begins with the offset of the newest record (u32). The host sets this offset to 0 before it opens the client,
// so 0 means that there is no record yet. A record consists of a time (u64), the length of the data (u32), and the
// data.
class PingPongBuffer {
 public:
  static constexpr u64 kControlBlockSize = 64;

  ~PingPongBuffer() { HMX_shared_region_release(region_); }

  IoStatus map(u64 address, u32 size, u32 max_record_size);
  void write(u64 tag, std::span<const Bytes> parts);  // data that is too long is truncated

 private:
  SharedRegion region_;
  u64 half_ = 0, written_ = 0;
};

// A ring with the last records of a fixed size; new records replace the oldest ones. The storage belongs to the caller
// of attachStorage().
class HMXRecordRing {
 public:
  constexpr HMXRecordRing() = default;
  constexpr HMXRecordRing(u32 records, u32 record_size)
      : record_size_(record_size), capacity_(u64{records} * record_size) {}

  // Returns false if the storage is too small.
  [[nodiscard]] bool attachStorage(std::span<std::byte> storage);
  [[nodiscard]] bool write(Bytes records);  // accepts only whole records
  // Copies all records to `out`, the oldest first, and returns their size in bytes. Returns 0 if `out` is smaller than
  // capacity().
  u64 read(std::span<std::byte> out);
  void reset();

  u64 capacity() const { return capacity_; }

 private:
  void clear();

  u64 record_size_ = 0, capacity_ = 0;
  _ksq_lock lock_;  // protects all members
  std::byte* storage_ = nullptr;
  u64 write_offset_ = 0;
  bool has_wrapped_ = false;
};

class HMXServiceClient : public Link<HMXServiceClient> {
 public:
  enum class Transport : u32 { ping_pong = 0, static_ring = 1, allocated_ring = 2 };

  // The host's request to open a client.
  struct [[gnu::packed]] Request {
    u64 id;
    Transport transport;
    u32 records, record_size;          // of a ring; for a ping-pong buffer: see address()
    u32 memory_size, max_record_size;  // of a ping-pong buffer

    // Returns the address of a ping-pong buffer. Requests for such a buffer contain its address in place of `records`
    // and `record_size`.
    u64 address() const { return u64{record_size} << 32 | records; }
  };

  explicit HMXServiceClient(const Request& request);

  IoStatus map();  // maps the host's memory if it is needed
  bool attachRingStorage(std::span<std::byte> storage) { return has_ring() && ring.attachStorage(storage); }
  bool has_ring() const { return request.transport != Transport::ping_pong; }
  u64 id() const { return request.id; }

  const Request request;
  PingPongBuffer buffer;
  HMXRecordRing ring;
};
