#include "neural/engine/reports/program_info.h"

#include <algorithm>

#include "neural/engine/programs/checks/checker.h"
#include "neural/engine/reports/debug_utility.h"
#include "neural/framework/memory/host_memory.h"
#include "neural/framework/reports/trace_buffer.h"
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
    case CVRB_CMD_LOAD_PROGRAM: return printProgramSection(*static_cast<const ProgramLoadCommand*>(record));
    case CVRB_CMD_CREATE_PROCESS: return;
    case CVRB_CMD_PROCEDURE_CALL: {
      const auto& call = *static_cast<const ProcedureCall*>(record);
      for (u32 i = 0; i < std::min(call.buffer_count, kMaxCallBuffers); ++i)
        PrintBufDesc(call.buffers[i], "procBuf");
      return;
    }
    default: NEURAL_TRACE(*this, "wrong command id");
  }
}

void CQtxProgramInfo::printInfo(const ProgramLoadCommand& program) const {
  if (prints_on_unload_) printProgramSection(program);
  if (prints_on_unload_ || prints_descriptors_[0] || prints_descriptors_[1]) printTD(program);
}

// Only logs which parts are missing; this generation does not print the descriptors themselves.
void CQtxProgramInfo::printTD(const ProgramLoadCommand& load) const {
  if (!is_present(load.descriptors)) ZQM_MESSAGE("pTdProp");
  if (!is_present(load.operations)) ZQM_MESSAGE("pOp");
  if (!is_present(load.text)) ZQM_MESSAGE("pTdBase");
}

void CQtxProgramInfo::printProgramSection(const ProgramLoadCommand& load) const {
  PrintBufDesc(load.generic, "genericSection");
  PrintBufDesc(load.kernel, "kernelSection");
  PrintBufDesc(load.text, "textSection");
  PrintBufDesc(load.operations, "operationSection");
  PrintBufDesc(load.procedures, "procedureSection");
  PrintBufDesc(load.kernel_properties, "kernelPropSection");
  PrintBufDesc(load.descriptors, "textPropSection ");
  PrintBufDesc(load.debug, "opDbgSection");
  PrintBufDesc(load.procedure_properties, "procPropSection");
  check_sections(load);
}

// Checks and prints the sections up to the first invalid one.
void CQtxProgramInfo::check_sections(const ProgramLoadCommand& load) const {
  const auto is_right = [](const ProgramBuffer& section, auto check) {
    return !is_present(section) || check(HostMemory(section.address, section.size));
  };
  const HostMemory text(load.text.address, load.text.size);
  if (!is_right(load.generic, [this](const BufferTable& buffers) { return print_buffers(buffers); }))
    ZQM_MESSAGE("[Fail] Generic section sanity check\n");
  else if (!is_right(load.operations, PrintOperation))
    ZQM_MESSAGE("[Fail] Operation section sanity check\n");
  else if (!is_right(load.procedures, verifyProcedureSection))
    ZQM_MESSAGE("[Fail] Procedure section sanity check\n");
  else if (!is_right(load.kernel_properties, verifyKernelPropSection))
    ZQM_MESSAGE("[Fail] KernelProp section sanity check\n");
  else if (!is_right(load.descriptors, [&](const DescriptorTable& descriptors) {
             return verifyDescriptorPropSection(descriptors, text);
           }))
    ZQM_MESSAGE("[Fail] Descriptor prop section sanity check\n");
}

bool CQtxProgramInfo::print_buffers(const BufferTable& buffers) const {
  if (!verifyGenericSection(buffers)) return false;
  for (u32 i = 0; i < buffers.count(); ++i) PrintBufDesc(buffers[i], "genericBuffer");
  return true;
}

bool CQtxProgramInfo::PrintOperation(const OperationTable& operations) {
  u32 is_right = 0;
  if (!verifyOperationSection(operations, &is_right)) return false;
  if (!is_right) ZQM_MESSAGE("[Fail] Invalid Opeartion version");
  return is_right;
}

void CQtxProgramInfo::PrintBufDesc(const ProgramBuffer& descriptor, const char* name) const {
  constexpr u32 kMaxNameLength = 63;
  if (!saves_sections_ || !is_present(descriptor) || !descriptor.size) return;
  if (!CDebugUtility::instance) {
    ZQM_ERROR(*this, "CDebugUtility null");
    return;
  }
  CDebugUtility::instance->saveDataFile(FormattedText<kMaxNameLength + 1>().add("%s.bin", name),
                                        kMaxNameLength, descriptor.address,
                                        static_cast<u32>(descriptor.size));
}
