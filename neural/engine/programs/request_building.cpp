// A call becomes a request to the engine.
#include <algorithm>
#include <bit>

#include "neural/engine/programs/checks/checker.h"
#include "neural/engine/programs/checks/refusal.h"
#include "neural/engine/programs/program_manager.h"

namespace {
constexpr u8 priorityMapping[] = {7, 6, 5, 4, 3, 2, 1, 0};  // the most urgent queue has the highest number

// The program's own section of this number, of which the engine may have the address; null: none has it.
const ProgramBuffer* find_section(const ProgramLoad& record, u32 index) {
  if (record.text.index == index) return &record.text;
  return is_there(record.kernel) && record.kernel.index == index ? &record.kernel : nullptr;
}

std::span<const ProgramBuffer> buffers_of(const ProcedureCall& call) {
  return {call.buffers, call.buffer_count};
}

void tell_missing_buffer(const ProgramLoad& record, const Operation& operation, u32 current,
                         std::span<const ProgramBuffer> buffers) {
  const auto count = static_cast<u32>(buffers.size());
  ZQM_TELL("ERR: ", "Error! The bufIdx in the operation doesn't exist");
  ZQM_TELL("ERR: ", "Total OP bar=%d, curr=%d, bufIdx=%d", operation.bar_count, current,
           operation.bars[current].buffer);
  ZQM_TELL("ERR: ", "Operation buffer, total=%d:", operation.bar_count);
  for (u32 i = 0; i < operation.bar_count; ++i)
    ZQM_TELL("ERR: ", "[%d] bufIdx=%d, barIdx=%d", i, operation.bars[i].buffer, operation.bars[i].index);
  ZQM_TELL("ERR: ", "Procedure Call buffer, total=%d:", count);
  for (u32 i = 0; i < count; ++i) ZQM_TELL("ERR: ", "[%d] bufIdx=%d", i, buffers[i].index);
  ZQM_TELL("ERR: ", "Kernel section: bufIdx=%d", record.kernel.index);
  ZQM_TELL("ERR: ", "TD section:     bufIdx=%d", record.text.index);
}
}  // namespace

_sEngineRequest* CQtxProgramManager::RunProcInternal(const ProcedureCall& call) {
  const CScopedLock guard(mutex);
  const ProgramEntry* const entry = GetProgInfo(call.program);
  Process* const process = entry ? GetProcInfo(call.process, call.program) : nullptr;
  if (!process || !is_right(entry->program, call)) return nullptr;
  if (process->is_terminating) return REFUSED("pProc->state == eProcessState_running"), nullptr;
  if (!process->free_calls) {
    ZQM_WARNING(*this, "No resource for new Procedure call.");
    return nullptr;
  }
  const u32 slot = static_cast<u32>(std::countr_zero(process->free_calls));
  _sEngineRequest& request = process->requests[slot];
  request = {};
  request.id = slot;
  information_.reportProcedure(kRequestBuilt);
  if (!fill(request, *process, entry->program, call)) return nullptr;
  process->free_calls &= ~(1u << slot);
  return &request;
}

bool CQtxProgramManager::is_right(const CQtxProgram& program, const ProcedureCall& call) const {
  if (call.buffer_count > kCallBuffers) return REFUSED("call->nbfOfbuffers %d", call.buffer_count);
  if (verifyOnLoad && !verifyProcedure(program.sections(), call)) return false;
  for (const ProgramBuffer& buffer : buffers_of(call))
    if (!is_host_memory(buffer.address, buffer.size))
      return REFUSED("buffer 0x%llx is not the host's", whole(buffer.address));
  if (call.procedure >= program.procedure_count())
    return REFUSED("call->procedureId < pProg->pProgram->procNbr");
  return call.priority < std::size(priorityMapping) ||
         REFUSED("call->priority < sizeof(priorityMapping)/sizeof(uint8_t)");
}

bool CQtxProgramManager::fill(_sEngineRequest& request, const Process& process, const CQtxProgram& program,
                              const ProcedureCall& call) const {
  const u32 number = program.operation_of(call.procedure),
            type = program.getProcedureCallType(call.procedure);
  const Operation operation = program.operation(number);
  const bool is_software = type == ProcedureContent::kActions;
  if (type == CQtxProgram::kUnknown) return false;
  if (!is_software && operation.type) return REFUSED("Operation[%d] is not for the engine", number);
  if (is_software && number) {
    ZQM_MESSAGE("opId should be zero");
    return false;
  }
  if (!fill_bars(request.hwSetInfo.bar, program, operation, call)) return false;
  request.hwSetInfo.tdAddress = process.descriptor(request.id, number);
  request.hwSetInfo.tdSectionSize = static_cast<u32>(program.sections().text.size());
  request.hwSetInfo.tdSize =
      is_software ? process.descriptor_room : program.sections().descriptors[operation.first_descriptor].size;
  request.hwSetInfo.totTdNbr = program.getNbrOfTd(call.procedure);
  request.userWord = call.uuid;
  request.progId = call.program;
  request.procId = call.process;
  request.procedureId = call.procedure;
  request.hwPriority = priorityMapping[call.priority];
  request.dbgEventCfg = dbgEventCfg;
  request.auxValue = auxValue;
  request.is_software = is_software;

  const auto buffers = buffers_of(call);
  const auto output = std::ranges::find(buffers, kOutputBuffer, &ProgramBuffer::type);
  if (output != buffers.end()) {
    request.outBuffer = {output->address, static_cast<u32>(output->size), output->index};
    NEURAL_TRACE(*this, "Found an output here 0x%llx with size %d for bufIndex %d", whole(output->address),
                 request.outBuffer.size, output->index);
  }
  if (!is_software) return true;
  if (buffers.size() >= std::size(request.swBuffers)) return REFUSED("call->nbfOfbuffers < (32)");
  std::ranges::fill(request.swBuffers, SoftwareBuffer{kNoId, kNoId});
  std::ranges::transform(buffers, request.swBuffers, [](const ProgramBuffer& buffer) {
    return SoftwareBuffer{buffer.index, static_cast<u32>(buffer.address)};
  });
  return true;
}

// Of several buffers with the same number, the last one counts.
bool CQtxProgramManager::fill_bars(u32 (&bars)[Operation::kMostBars], const CQtxProgram& program,
                                   const Operation& operation, const ProcedureCall& call) const {
  if (operation.bar_count > Operation::kMostBars)
    return REFUSED("pOpItem->data.qtxOp.nbrOfLocalbarSetup <= 8");
  const ProgramLoad& record = program.sections().record;
  const auto buffers = buffers_of(call);
  for (u32 i = 0; i < operation.bar_count; ++i) {
    const auto [bar, index] = operation.bars[i];
    if (bar >= Operation::kMostBars) return REFUSED("barIndex < 8");
    const auto brought = std::ranges::find(buffers.rbegin(), buffers.rend(), index, &ProgramBuffer::index);
    const ProgramBuffer* const found = brought == buffers.rend() ? find_section(record, index) : &*brought;
    if (!found) return tell_missing_buffer(record, operation, i, buffers), false;
    if (found == &record.kernel) NEURAL_TRACE(*this, "BarIndex %d is for Kernel", bar);
    if (found == &record.text) NEURAL_TRACE(*this, "BarIndex %d is for TD", bar);
    bars[bar] = static_cast<u32>(found->address);
    NEURAL_TRACE(*this, "Bar[%d] has bufIndex %d with value 0x%x", bar, index, bars[bar]);
  }
  return true;
}

void CQtxProgramManager::updateReqBarTable(u32 program, u32 number, const _sEngineRequest& request,
                                           u32* table, u32 count) const {
  ZQM_ASSERT_TEXT(count == Operation::kMostBars, "maxNumOfBar == 8");
  const CScopedLock guard(mutex);
  const ProgramEntry* const entry = GetProgInfo(program);
  if (!entry || number >= entry->program.operation_count()) return;
  const Operation operation = entry->program.operation(number);
  ZQM_ASSERT_TEXT(operation.bar_count <= count, "pOpItem->data.qtxOp.nbrOfLocalbarSetup <= 8");
  for (u32 i = 0; i < operation.bar_count; ++i) {
    const auto [bar, index] = operation.bars[i];
    ZQM_ASSERT_TEXT(bar < count, "barIndex < 8");
    const auto buffer = std::ranges::find(std::rbegin(request.swBuffers), std::rend(request.swBuffers), index,
                                          &SoftwareBuffer::index);
    const bool is_brought = buffer != std::rend(request.swBuffers);
    const ProgramBuffer* const section = find_section(entry->program.sections().record, index);
    ZQM_ASSERT_TEXT(is_brought || section, "found == 1");
    table[bar] = is_brought ? buffer->address : static_cast<u32>(section->address);
    NEURAL_TRACE(*this, "Bar[%d] has bufIndex %d with value 0x%x", bar, index, table[bar]);
  }
}
