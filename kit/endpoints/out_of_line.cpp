#include "kit/endpoints/out_of_line.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "kernel/assert.h"

bool OutOfLineBuffers::Mapping::open(u64 address, u32 size) {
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

void OutOfLineBuffers::Mapping::close() {
  if (lent) lent->give();
  lent = nullptr;
  if (!cookie) return;
  KSQ_require(KSQ_mc_release(cookie, true));
  KSQ_require(KSQ_mc_destroy(std::exchange(cookie, nullptr)));
}

void OutOfLineBuffers::close() {
  input_.close();
  output_.close();
}

IoStatus OutOfLineBuffers::map(std::span<const std::byte>& payload, PacketVersion version, LentMemory* lent) {
  const std::size_t size = version == PacketVersion::display ? sizeof(OutOfLinePlaces) : kOldOutOfLinePlaces;
  if (payload.size() < size) return IoStatus::bad_argument;
  lender_ = lent;
  std::memcpy(&places_, payload.data(), size);
  // In all packet versions, the data begins after a complete OutOfLinePlaces, even if its last fields are not used.
  payload = payload.subspan(std::min(payload.size(), sizeof(OutOfLinePlaces)));
  return open_input() ? open_output() : IoStatus::bad_argument;
}

bool OutOfLineBuffers::open_input() {
  if (!places_.input_size) return true;
  if (!places_.input_is_cookie) return input_.open(places_.input, places_.input_size);
  input_.lent = lender_ ? lender_->find(places_.input) : nullptr;
  if (!input_.lent || input_.lent->bytes.size() < places_.input_size) return false;
  input_.lent->take();
  input_.bytes = input_.lent->bytes;
  return true;
}

IoStatus OutOfLineBuffers::open_output() {
  if (!places_.output_size) return IoStatus::ok;
  if (places_.output || !lender_)
    return output_.open(places_.output, places_.output_size) ? IoStatus::ok : IoStatus::bad_argument;
  output_.lent = LentBuffer::allocate(places_.output_size);
  if (!output_.lent) return no_buffer("outputBuffer");
  output_.bytes = output_.lent->bytes;
  return IoStatus::ok;
}

// If the answer is longer than its buffer, only its beginning is copied.
OutOfLineAnswer OutOfLineBuffers::finish(std::span<const std::byte> answer, bool is_ok) {
  OutOfLineAnswer told;
  if (!is_ok) {
    close();
    return told;
  }
  told.places.output = places_.output;
  answer = answer.first(std::min(answer.size(), output_.bytes.size()));
  told.places.output_size = static_cast<u32>(answer.size());
  // std::copy is faster here than std::ranges::copy, which would copy single bytes.
  std::copy(answer.begin(), answer.end(), output_.bytes.begin());
  if (output_.lent) {
    told.places.output = output_.lent->address();
    lender_->lend(output_.lent);  // the sender of the command returns this memory later
    told.cookie = reinterpret_cast<u64>(output_.lent->cookie);
  }
  close();
  return told;
}
