// Buffers for commands whose data or answer are too long for the rings. The sender specifies their addresses in its
// memory.
#pragma once
#include "common/bytes.h"
#include "common/link/packet.h"
#include "kit/endpoints/packet_types.h"
#include "kit/endpoints/shared_allocations.h"

class OutOfLineBuffers : public ZLKObject {
 public:
  ~OutOfLineBuffers() override { close(); }

  // Reads the addresses from the payload of a command and removes them from it. If the image provides the memory of the
  // endpoint (`allocations`), a command may specify a size for its answer without an address. This function then
  // allocates the buffer.
  IoStatus map(std::span<const std::byte>& payload, PacketVersion version, SharedAllocations* allocations);

  bool has_input() const { return locations_.input_size; }
  std::span<const std::byte> input() const { return input_.bytes.first(locations_.input_size); }
  bool has_output() const { return locations_.output_size; }
  u32 output_size() const { return locations_.output_size; }

  // Copies the answer and returns its description for the sender. Must be called once, before the sender gets its
  // memory back.
  OutOfLineAnswer finish(std::span<const std::byte> answer, bool is_ok);
  void close();

 private:
  struct BufferMapping {
    bool open(u64 address, u32 size);
    void close();
    std::span<std::byte> bytes;
    KSQ_mc_cookie cookie = nullptr;
    Ref<SharedAllocation> allocation;
  };
  bool open_input();
  IoStatus open_output();

  SharedAllocations* allocations_ = nullptr;
  OutOfLineBufferLocations locations_;
  BufferMapping input_, output_;
};
