#include "kit/endpoints/out_of_line.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "kernel/assert.h"

bool OutOfLineBuffers::BufferMapping::open(u64 address, u32 size) {
  constexpr u64 kPage = 4096;
  void* memory;
  if (!address || address % kPage ||
      KSQ_mc_register_remote(address, (size + kPage - 1) / kPage * kPage, &memory, &cookie, 0) != KSQ_ST_OK) {
    cookie = nullptr;
    return false;
  }
  KSQ_require(KSQ_mc_assume(cookie));
  bytes = {static_cast<std::byte*>(memory), size};
  return true;
}

void OutOfLineBuffers::BufferMapping::close() {
  if (allocation) allocation->sync_for_peer();
  allocation = nullptr;
  if (!cookie) return;
  KSQ_require(KSQ_mc_release(cookie, true));
  KSQ_require(KSQ_mc_destroy(std::exchange(cookie, nullptr)));
}

void OutOfLineBuffers::close() {
  input_.close();
  output_.close();
}

IoStatus OutOfLineBuffers::map(std::span<const std::byte>& payload, PacketVersion version,
                               SharedAllocations* allocations) {
  const std::size_t size =
      version == PacketVersion::display ? sizeof(OutOfLineBufferLocations) : kOldOutOfLineBufferLocationsSize;
  if (payload.size() < size) return IoStatus::bad_argument;
  allocations_ = allocations;
  std::memcpy(&locations_, payload.data(), size);
  // In all packet versions, the data begins after a complete OutOfLineBufferLocations, even if its last fields are not
  // used.
  payload = payload.subspan(std::min(payload.size(), sizeof(OutOfLineBufferLocations)));
  return open_input() ? open_output() : IoStatus::bad_argument;
}

bool OutOfLineBuffers::open_input() {
  if (!locations_.input_size) return true;
  if (!locations_.input_is_cookie) return input_.open(locations_.input, locations_.input_size);
  input_.allocation = allocations_ ? allocations_->find(locations_.input) : nullptr;
  if (!input_.allocation || input_.allocation->bytes.size() < locations_.input_size) return false;
  input_.allocation->sync_for_cpu();
  input_.bytes = input_.allocation->bytes;
  return true;
}

IoStatus OutOfLineBuffers::open_output() {
  if (!locations_.output_size) return IoStatus::ok;
  if (locations_.output || !allocations_)
    return output_.open(locations_.output, locations_.output_size) ? IoStatus::ok : IoStatus::bad_argument;
  output_.allocation = SharedAllocation::allocate(locations_.output_size);
  if (!output_.allocation) return log_missing_buffer("outputBuffer");
  output_.bytes = output_.allocation->bytes;
  return IoStatus::ok;
}

// If the answer is longer than its buffer, only its beginning is copied.
OutOfLineAnswer OutOfLineBuffers::finish(std::span<const std::byte> answer, bool is_ok) {
  OutOfLineAnswer result;
  if (!is_ok) {
    close();
    return result;
  }
  result.locations.output = locations_.output;
  answer = answer.first(std::min(answer.size(), output_.bytes.size()));
  result.locations.output_size = static_cast<u32>(answer.size());
  // std::copy is faster here than std::ranges::copy, which would copy single bytes.
  std::copy(answer.begin(), answer.end(), output_.bytes.begin());
  if (output_.allocation) {
    result.locations.output = output_.allocation->address();
    allocations_->add(output_.allocation);  // the sender of the command returns this memory later
    result.cookie = reinterpret_cast<u64>(output_.allocation->cookie);
  }
  close();
  return result;
}
