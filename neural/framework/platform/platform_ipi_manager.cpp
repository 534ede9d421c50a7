#include "neural/framework/platform/platform_ipi_manager.h"

#include "neural/framework/platform/devices.h"

namespace {
union InboundDoorbells {
  static constexpr u32 offset = 0;
  u32 word = 0;  // a bit for each doorbell; writing 1 acknowledges the doorbell
};
union OutboundDoorbells {
  static constexpr u32 offset = 0x4000;
  u32 word = 0;
};
}  // namespace

CPlatformIPIManager::CPlatformIPIManager(const char* name, CObject* parent)
    : CObject(name, parent), registers_(map_registers(neural_doorbell_registers)) {
  instance = this;
}

void CPlatformIPIManager::Set(u32 doorbell) { write_release(registers_, OutboundDoorbells{1u << doorbell}); }
void CPlatformIPIManager::Clear(u32 doorbell) { write(registers_, InboundDoorbells{1u << doorbell}); }
u32 CPlatformIPIManager::pending_doorbells() const { return read<InboundDoorbells>(registers_).word; }
