#include "kit/endpoints/out_of_line.h"

#include <algorithm>
#include <utility>

#include "common/reader.h"
#include "kernel/assert.h"

bool OutOfLineBuffers::Mapping::open(u64 address, u32 size) {
  constexpr u64 kPage = 4096;
  if (!size) return true;
  void* memory;
  if (!address || address % kPage ||
      KSQ_mc_register_remote(address, (size + kPage - 1) / kPage * kPage, &memory, &cookie, 0) != KSQ_ST_OK)
    return cookie = nullptr, false;
  KSQ_require(KSQ_mc_assume(cookie));
  bytes = static_cast<std::byte*>(memory);
  return true;
}

void OutOfLineBuffers::Mapping::close() {
  if (!cookie) return;
  KSQ_require(KSQ_mc_release(cookie, true));
  KSQ_require(KSQ_mc_destroy(std::exchange(cookie, nullptr)));
}

OutOfLineBuffers::~OutOfLineBuffers() {
  input_.close();
  output_.close();
}

Ref<OutOfLineBuffers> OutOfLineBuffers::map(std::span<const std::byte>& payload) {
  Reader reader(payload);
  auto buffers = make<OutOfLineBuffers>();
  const auto places = buffers->places_ = reader.read<OutOfLinePlaces>();
  if (reader.failed() || places.input_is_cookie) return nullptr;
  payload = payload.subspan(sizeof(OutOfLinePlaces));
  const bool is_usable = buffers->input_.open(places.input, places.input_size) &&
                         buffers->output_.open(places.output, places.output_size);
  return is_usable ? buffers : nullptr;
}

// Data that is too long is left out, but its sender learns that there would be more than it has room for.
OutOfLinePlaces OutOfLineBuffers::write_output(std::span<const std::byte> data) {
  OutOfLinePlaces written{.output = places_.output};
  written.output_size = static_cast<u32>(std::min<u64>(data.size(), places_.output_size));
  if (data.size() <= places_.output_size) std::ranges::copy(data, output_.bytes);
  output_.close();
  return written;
}
