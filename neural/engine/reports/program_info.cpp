#include "neural/engine/reports/program_info.h"

#include <algorithm>

#include "neural/engine/reports/debug_utility.h"
#include "neural/engine/reports/trace_buffer.h"
#include "neural/protocol/commands.h"

CQtxProgramInfo::CQtxProgramInfo() {
  ZQM_ASSERT_TEXT(!instance, "!instance");
  instance = this;
}

void CQtxProgramInfo::reportProcedure(eProgramProcedureEventType type) {
  ZQM_ASSERT(type < eProgramProcedureEvent_max);
  ++procedure_events_[type];
}

void CQtxProgramInfo::reportAbort(eProcedureAbortType type, u32 count) {
  ZQM_ASSERT(type < eProcedureAbort_max);
  aborts_[type] += std::max(count, 1u);
}

void CQtxProgramInfo::print(u32 value) {
  bool* const switches[] = {&prints_commands_, &prints_on_unload_, &prints_descriptors_[0],
                            &prints_descriptors_[1]};
  const u32 number = value / 2 - 1;
  if (number < std::size(switches)) *switches[number] = value % 2 == 0;
}

void CQtxProgramInfo::printCommandInfo(u32 command, const void* record) const {
  if (!prints_commands_) return;
  switch (command) {
    case CVRB_CMD_LOAD_PROGRAM: return printProgramSection(*static_cast<const ProgramLoad*>(record));
    case CVRB_CMD_CREATE_PROCESS: return;
    case CVRB_CMD_PROCEDURE_CALL: {
      const auto& call = *static_cast<const ProcedureCall*>(record);
      for (u32 i = 0; i < std::min(call.buffer_count, kCallBuffers); ++i)
        PrintBufDesc(call.buffers[i], "procBuf");
      return;
    }
    default: NEURAL_TRACE(*this, "wrong command id");
  }
}

void CQtxProgramInfo::printInfo(const ProgramLoad& program) const {
  if (prints_on_unload_) printProgramSection(program);
  if (prints_on_unload_ || prints_descriptors_[0] || prints_descriptors_[1]) printTD(program);
}

void CQtxProgramInfo::printTD(const ProgramLoad& load) const {
  ZQM_ASSERT_TEXT(load.descriptors.address, "pTdProp");
  ZQM_ASSERT_TEXT(load.operations.address, "pOp");
  ZQM_ASSERT_TEXT(load.text.address, "pTdBase");
}

void CQtxProgramInfo::printProgramSection(const ProgramLoad& load) const {
  PrintBufDesc(load.generic, "genericSection");
  PrintBufDesc(load.kernel, "kernelSection");
  PrintBufDesc(load.text, "textSection");
  PrintBufDesc(load.operations, "operationSection");
  PrintBufDesc(load.procedures, "procedureSection");
  PrintBufDesc(load.kernel_properties, "kernelPropSection");
  PrintBufDesc(load.descriptors, "textPropSection ");
  PrintBufDesc(load.debug, "opDbgSection");
  PrintBufDesc(load.procedure_properties, "procPropSection");
}

void CQtxProgramInfo::PrintBufDesc(const ProgramBuffer& descriptor, const char* name) const {
  constexpr u32 kLongestName = 63;
  if (!saves_sections_ || !(descriptor.valid & 1) || !descriptor.address || !descriptor.size) return;
  if (!CDebugUtility::instance) {
    ZQM_ERROR(*this, "CDebugUtility null");
    return;
  }
  CDebugUtility::instance->saveDataFile(Text<kLongestName + 1>().add("%s.bin", name), kLongestName,
                                        descriptor.address, static_cast<u32>(descriptor.size));
}
