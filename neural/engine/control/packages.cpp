// Packages of programs, which a server would run and other processors call directly. This system has no such server, so
// none of these commands can succeed; the host learns why.
#include "neural/engine/control/controller.h"

namespace {
constexpr u32 kOfCommands = 1;  // the type of these trace points
enum TraceCode : u32 { kSetsEndpoint = 10, kUnsetsEndpoint = 12, kPackageBegins = 14, kPackageEnds = 15 };

Acknowledgement refuse_because(const char* reason) {
  ZQM_MESSAGE("%s", reason);
  return kFailed;
}
}  // namespace

Acknowledgement CQTXController::load_package(const ProgramBuffer& record) {
  if (ipcEndpointSetDone) return refuse_because("CVRB_CMD_LOAD_QFPP is not allowed after IPC endpoint set\n");
  if (QFPPLoaded) return refuse_because("CVRB_CMD_LOAD_QFPP is not allowed multi QFPP \n");
  if (dummy_mode_) return refuse_because("CVRB_CMD_LOAD_QFPP does not support dummy response\n");
  CRPCClient::instance->TracePost2Host(kOfCommands, kPackageBegins);
  Print("package buf = 0x%llx, size=0x%x\n", 0ull + record.address, static_cast<u32>(record.size));
  if (!pServer) return refuse_because("pServer");
  QFPPLoaded.emplace(record.address, record.size);
  Print("Load QFPP\n");
  pServer->QFPPLoad(record);
  CRPCClient::instance->TracePost2Host(kOfCommands, kPackageEnds);
  return kDone;
}

Acknowledgement CQTXController::unload_package(const ProgramBuffer& record) {
  if (ipcEndpointSetDone)
    return refuse_because("CVRB_CMD_UNLOAD_QFPP is not allowed after IPC endpoint set\n");
  if (dummy_mode_) return refuse_because("CVRB_CMD_UNLOAD_QFPP does not support dummy response\n");
  if (!QFPPLoaded)
    return refuse_because("CVRB_CMD_UNLOAD_QFPP is not allowed if there is no QFPP load before\n");
  CRPCClient::instance->TracePost2Host(kOfCommands, kPackageBegins);
  Print("package buf = 0x%llx, size=0x%x\n", 0ull + record.address, static_cast<u32>(record.size));
  Print("Unload QFPP\n");
  pServer->QFPPUnload(record);
  QFPPLoaded.reset();
  CRPCClient::instance->TracePost2Host(kOfCommands, kPackageEnds);
  return kDone;
}

Acknowledgement CQTXController::set_endpoint(const IpcEndpoint& record) {
  if (ipcEndpointSetDone) return refuse_because("false == ipcEndpointSetDone");
  if (!QFPPLoaded) return refuse_because("true == QFPPLoaded");
  tell_endpoint(
      kSetsEndpoint,
      "readBufAddr 0x%llx, writeBufAddr 0x%llx, readBufLen 0x%x, writeBufLen 0x%x, DoorBellBit 0x%x, "
      "DoorBellReg 0x%llx\n",
      record);
  return refuse_because("Cobrin does not support IPC!\n");
}

Acknowledgement CQTXController::unset_endpoint(const IpcEndpoint& record) {
  if (!ipcEndpointSetDone) return refuse_because("true == ipcEndpointSetDone");
  if (!QFPPLoaded) return refuse_because("true == QFPPLoaded");
  tell_endpoint(
      kUnsetsEndpoint,
      "ReadRinbBufAddr 0x%llx, writeBufAddr 0x%llx, readBufLen 0x%x, writeBufLen 0x%x, DoorBellBit 0x%x, "
      "DoorBellReg 0x%llx\n",
      record);
  return refuse_because("Cobrn does not support IPC\n");
}

void CQTXController::tell_endpoint(u32 code, const char* format, const IpcEndpoint& record) const {
  CRPCClient::instance->TracePost2Host(kOfCommands, code, static_cast<u32>(record.read_buffer),
                                       static_cast<u32>(record.write_buffer),
                                       static_cast<u32>(record.doorbell_register), record.doorbell_bit);
  tell("[%s]  CMD = %#04x [%s] : id = %d\n", record.id);
  if (prints_)
    Print(format, 0ull + record.read_buffer, 0ull + record.write_buffer, u32{record.read_length},
          u32{record.write_length}, u32{record.doorbell_bit}, 0ull + record.doorbell_register);
}
