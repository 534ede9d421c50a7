// Commands about packages: programs that a server in the firmware would run, and that other processors could call
// directly. This firmware has no such server, so the commands fail, and the log gives the reason.
#include "neural/engine/control/command_trace.h"
#include "neural/engine/control/controller.h"

Acknowledgement CQTXController::load_package(const ProgramBuffer& record) {
  if (ipcEndpointSetDone) return REFUSE_COMMAND("CVRB_CMD_LOAD_QFPP is not allowed after IPC endpoint set\n");
  if (QFPPLoaded) return REFUSE_COMMAND("CVRB_CMD_LOAD_QFPP is not allowed multi QFPP \n");
  if (dummy_mode_) return REFUSE_COMMAND("CVRB_CMD_LOAD_QFPP does not support dummy response\n");
  trace(CommandTrace::kPackageBegin);
  Print("package buf = 0x%llx, size=0x%x\n", 0ull + record.address, static_cast<u32>(record.size));
  if (!pServer) return REFUSE_COMMAND("pServer");
  QFPPLoaded.emplace(record.address, record.size);
  Print("Load QFPP\n");
  pServer->QFPPLoad(record);
  trace(CommandTrace::kPackageEnd);
  return kDone;
}

Acknowledgement CQTXController::unload_package(const ProgramBuffer& record) {
  if (ipcEndpointSetDone)
    return REFUSE_COMMAND("CVRB_CMD_UNLOAD_QFPP is not allowed after IPC endpoint set\n");
  if (dummy_mode_) return REFUSE_COMMAND("CVRB_CMD_UNLOAD_QFPP does not support dummy response\n");
  if (!QFPPLoaded)
    return REFUSE_COMMAND("CVRB_CMD_UNLOAD_QFPP is not allowed if there is no QFPP load before\n");
  trace(CommandTrace::kPackageBegin);
  Print("package buf = 0x%llx, size=0x%x\n", 0ull + record.address, static_cast<u32>(record.size));
  Print("Unload QFPP\n");
  pServer->QFPPUnload(record);
  QFPPLoaded.reset();
  trace(CommandTrace::kPackageEnd);
  return kDone;
}

Acknowledgement CQTXController::set_endpoint(const IpcEndpoint& record) {
  if (ipcEndpointSetDone) return REFUSE_COMMAND("false == ipcEndpointSetDone");
  if (!QFPPLoaded) return REFUSE_COMMAND("true == QFPPLoaded");
  log_endpoint(
      CommandTrace::kSetEndpoint,
      "readBufAddr 0x%llx, writeBufAddr 0x%llx, readBufLen 0x%x, writeBufLen 0x%x, DoorBellBit 0x%x, "
      "DoorBellReg 0x%llx\n",
      record);
  return REFUSE_COMMAND("Cobrin does not support IPC!\n");
}

Acknowledgement CQTXController::unset_endpoint(const IpcEndpoint& record) {
  if (!ipcEndpointSetDone) return REFUSE_COMMAND("true == ipcEndpointSetDone");
  if (!QFPPLoaded) return REFUSE_COMMAND("true == QFPPLoaded");
  log_endpoint(
      CommandTrace::kUnsetEndpoint,
      "ReadRinbBufAddr 0x%llx, writeBufAddr 0x%llx, readBufLen 0x%x, writeBufLen 0x%x, DoorBellBit 0x%x, "
      "DoorBellReg 0x%llx\n",
      record);
  return REFUSE_COMMAND("Cobrn does not support IPC\n");
}

void CQTXController::log_endpoint(CommandTrace code, const char* format, const IpcEndpoint& record) const {
  trace(code, record.read_buffer, record.write_buffer, record.doorbell_register, record.doorbell_bit);
  log_command("[%s]  CMD = %#04x [%s] : id = %d\n", record.id);
  if (prints_)
    Print(format, 0ull + record.read_buffer, 0ull + record.write_buffer, u32{record.read_length},
          u32{record.write_length}, u32{record.doorbell_bit}, 0ull + record.doorbell_register);
}
