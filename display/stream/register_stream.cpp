#include "display/stream/register_stream.h"

#include <algorithm>

#include "kernel/crash.h"

inline void VelkoRegisterStream::count_write(u64 start, std::span<const u32> values) {
  if (start + values.size_bytes() > window_.size) KSQ_abort("write request out of bounds of register map\n");
  written_registers += static_cast<u32>(values.size());
  if (observer) [[unlikely]]
    notify_observer(start, values);
}

void VelkoRegisterStream::write(u32 offset, std::span<const u32> values) {
  if (writes_at_once) {
    writeDirect(offset, values);
    return;
  }
  if (!register_sink_) {
    store_words(u64{write_base} + offset, values);
    return;
  }
  count_write(u64{write_base} + offset, values);
  register_sink_->write(write_base + offset, values);
}
void VelkoRegisterStream::writeDirect(u32 offset, std::span<const u32> values) {
  store_words(u64{kImmediateWriteOffset} + offset, values);
}

void VelkoRegisterStream::notify_observer(u64 start, std::span<const u32> values) {
  u32 address = static_cast<u32>(start);
  for (const u32 value : values) {
    observer->on_register_written(address, value);
    address += sizeof value;
  }
}

void VelkoRegisterStream::store_words(u64 start, std::span<const u32> values) {
  count_write(start, values);
  if (!is_reachable(start)) return;
  u64 address = Registers(window_).base + start;
  for (const u32 value : values) {
    write_register32(address, value);
    address += sizeof value;
  }
}

void VelkoRegisterStream::load_words(u64 start, std::span<u32> values) const {
  if (!is_reachable(start)) {
    std::ranges::fill(values, 0);
    return;
  }
  u64 address = Registers(window_).base + start;
  for (u32& value : values) {
    value = read_register32(address);
    address += sizeof value;
  }
}
