// Settings that the host changes by number. Each write is forwarded to the object that the property belongs to.
#include "kernel/crash.h"
#include "neural/engine/control/controller.h"

void CQTXController::write_property(const PropertyRecord& record) {
  const auto [stream, property, value] = record;
  log_[(commands_ - 1) % log_.size()].stream = stream;
  tell("[%s]  CMD = %#04x [%s] : property = 0x%x value = 0x%x\n", property, value);
  switch (property & 0xFF00) {
    case 0x0000:
    case 0x1600: return propertyWrite(property, value);
    case 0x1000:
    case 0x1200: return programs_.propertyWrite(property, value);
    case 0x1100: return calls_.propertyWrite(property, value);
    case 0x1300: return debug_events_.propertyWrite(property, value);
    case 0x1700: return;  // reserved for the power control, which has no properties
    default: ZQM_ERROR(*this, "Unknown property");
  }
}

// No property can be read.
void CQTXController::read_property(const PropertyRecord& record) {
  tell("[%s]  CMD = %#04x [%s] : property = 0x%x value = 0x%x\n", record.property, record.value);
}

void CQTXController::propertyWrite(u32 property, u32 value) {
  constexpr s64 kPause = 10'000'000;
  auto& engine = *CQtxEngineExeLoop::mInstance;
  switch (property) {
    case 1:
    case 2:
      if (!pServer)
        ZQM_MESSAGE("pServer");
      else if (property == 1)
        pServer->ProgramInfo();
      else
        pServer->PropertyWrite(property, value);
      return;
    case 0xA0: dummy_mode_ = value; return;
    case 0xB0:
      if (value == 1) KSQ_abort("the host has stopped the neural firmware");
      if (value == 2) KSQ_scheduler_pause(kPause);
      return;
    case 0xC0:
      if (value)
        engine.powerUpQtx();
      else
        engine.powerDownQtx();
      return;
    case 0x1603:
    case 0x1604: return void(CRPCClient::instance->PropertyWrite(property, value));
    default: ZQM_ERROR(*this, "Unknown property");
  }
}
