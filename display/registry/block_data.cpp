#include "display/registry/block_data.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "display/library/log.h"

namespace GXV {
namespace {
struct HostBufferRange {
  u64 address = 0;
  u32 size = 0;  // 0: the record refers to no buffer
};
HostBufferRange read_buffer_range(const BlockBuffer& layout, std::span<const u8> record) {
  u32 version = 0;
  std::memcpy(&version, record.data(), std::min(record.size(), sizeof version));
  HostBufferRange buffer;
  if (!layout.version || version != layout.version) return buffer;
  std::memcpy(&buffer.address, record.data() + layout.address, sizeof buffer.address);
  if (buffer.address) std::memcpy(&buffer.size, record.data() + layout.size, sizeof buffer.size);
  return buffer;
}
}  // namespace

const GXVBlockManager::Handler* GXVBlockManager::find_handler(u32 type,
                                                              RecordAccessor Handler::*direction) const {
  for (const Handler& each : handlers_)
    if (each.type == type && each.*direction) return &each;
  return nullptr;
}

void GXVBlockManager::add(const Handler& handler) {
  for (const auto direction : {&Handler::get, &Handler::set})
    if (handler.*direction && find_handler(handler.type, direction)) {
      log_error("GXV Block mgr %s: Redundant handler for block type %d (ignored)\n", __func__, handler.type);
      return;
    }
  handlers_.push_back(handler);
}

GXVStatus GXVBlockManager::check(const Handler* handler, BlockParameters parameters,
                                 std::span<const u8> record) {
  if (!handler) return GXV_UNSUPPORTED;
  const auto& [min, max] = handler->parameters;
  const bool fits = parameters.size() >= min && parameters.size() <= max && record.size() == handler->size;
  return fits ? GXV_OK : GXV_INVALID;
}

// Calls the handler with an aligned copy of the record. The copy is necessary because the host may change its memory at
// any time.
GXVStatus GXVBlockManager::run(const Handler& handler, RecordAccessor transfer, BlockParameters parameters,
                               std::span<const u8> in, std::span<u8> out) const {
  const auto record = std::make_unique<u64[]>((in.size() + 7) / 8);
  auto* const bytes = reinterpret_cast<u8*>(record.get());
  std::memcpy(bytes, in.data(), in.size());
  const auto perform = [&](std::span<u8> buffer) {
    const auto action = [&] { return transfer(handler.owner, bytes, parameters, buffer); };
    return handler.locking == kWithoutGate ? action() : in_gate(action);
  };
  const auto [address, size] = read_buffer_range(handler.buffer, {bytes, in.size()});
  const GXVStatus status = size ? with_buffer(address, size, perform) : perform({});
  if (!out.empty()) std::memcpy(out.data(), bytes, out.size());
  return status;
}

GXVStatus GXVBlockManager::get_block_data(u32 type, BlockParameters parameters, std::span<u8> record) const {
  const Handler* const handler = find_handler(type, &Handler::get);
  const GXVStatus status = check(handler, parameters, record);
  return status == GXV_OK ? run(*handler, handler->get, parameters, record, record) : status;
}
GXVStatus GXVBlockManager::set_block_data(u32 type, BlockParameters parameters,
                                          std::span<const u8> record) const {
  const Handler* const handler = find_handler(type, &Handler::set);
  const GXVStatus status = check(handler, parameters, record);
  return status == GXV_OK ? run(*handler, handler->set, parameters, record, {}) : status;
}

// Calls the handler so that it fills the buffer that the record refers to. The record itself is not changed.
GXVStatus GXVBlockManager::get_block_buffer(u32 type, BlockParameters parameters,
                                            std::span<const u8> record) const {
  const Handler* const handler = find_handler(type, &Handler::get);
  if (!handler || !handler->fills_buffer) return GXV_UNSUPPORTED;
  if (const GXVStatus status = check(handler, parameters, record); status != GXV_OK) return status;
  if (const auto [address, size] = read_buffer_range(handler->buffer, record); !size) {
    log_error("%s: invalid %s\n", "get_buf", address ? "size" : "buffer");
    return GXV_INVALID;
  }
  return run(*handler, handler->get, parameters, record, {});
}

CallStatus GXVBlockManager::set_block(u64, u32 type, u32 reserved, const BlockHeader& header, u32 parameters,
                                      const PipeBlockRecord& record, u64 length, bool) const {
  if (reserved || parameters > header.size() || length > record.size()) return GXV_INVALID;
  return set_block_data(type, std::span(header).first(parameters), std::span(record).first(length));
}

CallStatus GXVBlockManager::get_block(u64, u32 type, u32 reserved, const BlockHeader& header, u32 parameters,
                                      u64 length, PipeBlockRecord& record) const {
  if (reserved || parameters > header.size() || length > record.size()) return GXV_INVALID;
  return get_block_data(type, std::span(header).first(parameters), std::span(record).first(length));
}

CallStatus GXVBlockManager::get_buf_block(u64, u32 type, u32 reserved, const BlockHeader& header,
                                          u32 parameters, const PipeBlockRecord& record, u64 length,
                                          bool) const {
  if (reserved || parameters > header.size() || length > record.size()) return GXV_INVALID;
  return get_block_buffer(type, std::span(header).first(parameters), std::span(record).first(length));
}

}  // namespace GXV
