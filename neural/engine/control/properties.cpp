// Settings that the host changes by number. Each write is forwarded to the object that the property belongs to.
#include "kernel/crash.h"
#include "neural/engine/control/controller.h"

void CQTXController::write_property(const PropertyRecord& record) {
  const auto [stream, property, value] = record;
  log_[(commands_ - 1) % log_.size()].stream = stream;
  log_command("[%s]  CMD = %#04x [%s] : property = 0x%x value = 0x%x\n", property, value);
  switch (property & 0xFF00) {
    case kFirmwareProperties:
    case kReportProperties: return propertyWrite(property, value);
    case kProgramProperties:
    case kAbortProperties: return programs_.propertyWrite(property, value);
    case kCallProperties: return calls_.propertyWrite(property, value);
    case kDebugEventProperties: return debug_events_.propertyWrite(property, value);
    case kPowerProperties: return;  // reserved for the power control, which has no properties
    default: ZQM_ERROR(*this, "Unknown property");
  }
}

// No property can be read.
void CQTXController::read_property(const PropertyRecord& record) {
  log_command("[%s]  CMD = %#04x [%s] : property = 0x%x value = 0x%x\n", record.property, record.value);
}

void CQTXController::propertyWrite(u32 property, u32 value) {
  constexpr s64 kPause = 10'000'000;
  auto& engine = *CQtxEngineExeLoop::mInstance;
  switch (property) {
    case kPrintProgramInfo:
    case kServerState:
      if (!pServer)
        ZQM_MESSAGE("pServer");
      else if (property == kPrintProgramInfo)
        pServer->ProgramInfo();
      else
        pServer->PropertyWrite(property, value);
      return;
    case kDummyCallMode: dummy_mode_ = value; return;
    case kStopOrPause:
      if (value == 1) KSQ_abort("the host has stopped the neural firmware");
      if (value == 2) KSQ_scheduler_pause(kPause);
      return;
    case kEnginePower:
      if (value)
        engine.powerUpQtx();
      else
        engine.powerDownQtx();
      return;
    case kTraceFlushTime:
    case kUnusedProperty1604: CRPCClient::instance->PropertyWrite(property, value); return;
    default: ZQM_ERROR(*this, "Unknown property");
  }
}
