#include "neural/engine/reports/program_files.h"

#include <algorithm>

#include "neural/engine/reports/debug_utility.h"
#include "neural/framework/memory/host_memory.h"
#include "neural/framework/objects/logger.h"
#include "neural/protocol/commands.h"

namespace {
CDebugUtility& debug_utility() {
  ZQM_ASSERT_TEXT(CDebugUtility::instance, "pDbg");
  return *CDebugUtility::instance;
}

// Saves a command's record as the host has sent it, including the header.
template <typename Record, typename... Values>
void save_record(CommandHeader header, const Record& record, const char* name, Values... values) {
  debug_utility().fileWrite({{&header, sizeof header}, {&record, sizeof record}}, name, values...);
}
}  // namespace

void SaveProgram(const ProgramLoadCommand& prog) {
  save_record({0, CVRB_CMD_LOAD_PROGRAM, kDone}, prog, "./program/program.bin");
  const struct {
    const ProgramBuffer& section;
    const char* name;
  } sections[] = {{prog.generic, "./program/generic.bin"},
                  {prog.kernel, "./program/kernel.bin"},
                  {prog.text, "./program/td.bin"},
                  {prog.operations, "./program/operation.bin"},
                  {prog.procedures, "./program/procedure.bin"},
                  {prog.kernel_properties, "./program/kernelProp.bin"},
                  {prog.descriptors, "./program/tdProp.bin"},
                  {prog.debug, "./program/opDbg.bin"},
                  {prog.procedure_properties, "./program/procProp.bin"}};
  for (const auto& [section, name] : sections)
    if (section.size) debug_utility().fileWrite(HostMemory(section.address, section.size), "%s", name);
}

void SaveProcedureCall(const ProcedureCall& call) {
  save_record({0, CVRB_CMD_PROCEDURE_CALL, kDone}, call, "./program/procedure_%d/cmdprocedurecall.bin",
              call.procedure);
  for (u32 i = 0; i < std::min(call.buffer_count, kMaxCallBuffers); ++i) {
    const ProgramBuffer& buffer = call.buffers[i];
    debug_utility().fileWrite(HostMemory(buffer.address, buffer.size),
                              "./program/procedure_%d/iobuf%d-%d-%d.bin", call.procedure, buffer.type,
                              buffer.index, i);
  }
}

void SaveStatsBuffer(const ProcedureCall& call) {
  const HostMemory statistics(call.statistics.address, call.statistics.size);
  if (!statistics) {
    ZQM_LOG("ERR: ", "StatsBuf is null !!!");
    return;
  }
  debug_utility().fileWrite(statistics, "./program/statsbuf%d-%d-%d.bin", call.program, call.process,
                            call.procedure);
}
