#include "display/registry/block_data.h"

#include <cstring>
#include <memory>

#include "display/library/log.h"

namespace GXV {

const GXVBlockManager::Handler* GXVBlockManager::find(u32 type, Transfer Handler::*direction) const {
  for (const Handler& each : handlers_)
    if (each.type == type && each.*direction) return &each;
  return nullptr;
}

void GXVBlockManager::add(const Handler& handler) {
  for (const auto direction : {&Handler::get, &Handler::set})
    if (handler.*direction && find(handler.type, direction)) {
      log_error("GXV Block mgr %s: Redundant handler for block type %d (ignored)\n", __func__, handler.type);
      return;
    }
  handlers_.push_back(handler);
}

// Owners see a copy: the host may change its memory at any time, and there records lie anywhere.
GXVStatus GXVBlockManager::run(Transfer Handler::*direction, u32 type, BlockParameters parameters,
                               std::span<const u8> in, std::span<u8> out) const {
  const Handler* const handler = find(type, direction);
  if (!handler) return GXV_UNSUPPORTED;
  const auto& [least, most] = handler->parameters;
  if (parameters.size() < least || parameters.size() > most || in.size() != handler->size) return GXV_INVALID;
  const auto record = std::make_unique<u64[]>((in.size() + 7) / 8);
  std::memcpy(record.get(), in.data(), in.size());
  const auto transfer = [&] { return (handler->*direction)(handler->owner, record.get(), parameters); };
  const GXVStatus status = handler->place == kDirect ? transfer() : in_gate(transfer);
  if (!out.empty()) std::memcpy(out.data(), record.get(), out.size());
  return status;
}

GXVStatus GXVBlockManager::get(u32 type, BlockParameters parameters, std::span<u8> record) const {
  return run(&Handler::get, type, parameters, record, record);
}
GXVStatus GXVBlockManager::set(u32 type, BlockParameters parameters, std::span<const u8> record) const {
  return run(&Handler::set, type, parameters, record, {});
}

HostCode GXVBlockManager::set_block(u64, u32 type, u32 reserved, const BlockHeader& header, u32 parameters,
                                    const BlockRecord& record, u64 length, bool) const {
  if (reserved || parameters > header.size() || length > record.size()) return GXV_INVALID;
  return set(type, std::span(header).first(parameters), std::span(record).first(length));
}

HostCode GXVBlockManager::get_block(u64, u32 type, u32 reserved, const BlockHeader& header, u32 parameters,
                                    u64 length, BlockRecord& record) const {
  if (reserved || parameters > header.size() || length > record.size()) return GXV_INVALID;
  return get(type, std::span(header).first(parameters), std::span(record).first(length));
}

}  // namespace GXV
