#include "neural/engine/hardware/configuration_driver.h"

#include <algorithm>
#include <iterator>

#include "kernel/devices/interrupt_lines.h"
#include "neural/framework/objects/logger.h"
#include "neural/framework/platform/devices.h"

namespace {
struct InterruptSource {
  u32 line, set, enable, mask;
};
constexpr u32 kNoInterruptLine = 0xFFFF;
const InterruptSource& find(eUzraInterruptSource source) {
  static constexpr InterruptSource kUnconnected{kNoInterruptLine, 0, 0, 0};
  ZQM_ASSERT(source < CConfigDrv::kSourceCount);
  return kUnconnected;
}
}  // namespace

CConfigDrv& CConfigDrv::Instance() {
  static CConfigDrv instance(map_registers(neural_engine_registers));
  return instance;
}

u32 CConfigDrv::InterruptRegister(eUzraInterruptSource source, Handler handler, void* argument) {
  const LockGuard guard(mutex_);
  auto* const free = std::ranges::find(handlers_, nullptr, &RegisteredHandler::handler);
  if (source || free == std::end(handlers_)) return 0;
  *free = {handler, argument};
  return static_cast<u32>(free - handlers_) + 1;
}

void CConfigDrv::InterruptUnregister(u32 id) {
  const LockGuard guard(mutex_);
  if (id - 1 >= kMaxHandlers) return;
  handlers_[id - 1] = {};
  if (std::ranges::all_of(handlers_, [](const RegisteredHandler& each) { return !each.handler; }))
    IRQDisable(0, find(0).mask);
}

void CConfigDrv::IRQSet(eUzraInterruptSource source) const {
  const InterruptSource& own = find(source);
  if (own.mask) write_register32(registers().base + own.set, own.mask);
}
void CConfigDrv::IRQEnable(eUzraInterruptSource source, u32 bits) const {
  const InterruptSource& own = find(source);
  const u64 enable = registers().base + own.enable;
  if (bits & own.mask) write_register32(enable, read_register32(enable) | (bits & own.mask));
}
void CConfigDrv::IRQDisable(eUzraInterruptSource source, u32 bits) const {
  const InterruptSource& own = find(source);
  const u64 enable = registers().base + own.enable;
  if (bits & own.mask) write_register32(enable, read_register32(enable) & ~(bits & own.mask));
}

void CConfigDrv::Unmask(eUzraInterruptSource source) {
  const InterruptSource& own = find(source);
  if (unmasked_[source]++) return;
  IRQEnable(source, own.mask);
  if (own.line != kNoInterruptLine) ignore(KSQ_interrupt_enable(own.line));
}
void CConfigDrv::Mask(eUzraInterruptSource source) {
  const InterruptSource& own = find(source);
  if (!unmasked_[source] || --unmasked_[source]) return;
  if (own.line != kNoInterruptLine) ignore(KSQ_interrupt_disable(own.line));
  IRQDisable(source, own.mask);
}

void CConfigDrv::TimeCodeGet(u32* low, u32* high) const {
  const u64 time = IspTimeCodeGet();
  *low = static_cast<u32>(time);
  *high = static_cast<u32>(time >> 32);
}
