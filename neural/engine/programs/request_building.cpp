// Converts calls into requests to the engine.
#include <algorithm>
#include <bit>

#include "neural/engine/programs/checks/checker.h"
#include "neural/engine/programs/checks/refusal.h"
#include "neural/engine/programs/program_manager.h"

namespace {
// Queue for each priority; queue 7 is the most urgent.
constexpr u8 priorityMapping[] = {7, 6, 5, 4, 3, 2, 1, 0};

std::span<const ProgramBuffer> buffers_of(const ProcedureCall& call) {
  return {call.buffers, call.buffer_count};
}

void log_missing_buffer(const ProgramLoadCommand& record, const Operation& operation, u32 current,
                        std::span<const SoftwareOperationBuffer> buffers) {
  const auto count = static_cast<u32>(buffers.size());
  ZQM_LOG("ERR: ", "Error! The bufIdx in the operation doesn't exist");
  ZQM_LOG("ERR: ", "Total OP bar=%d, curr=%d, bufIdx=%d", operation.bar_count, current,
          operation.bars[current].buffer);
  ZQM_LOG("ERR: ", "Operation buffer, total=%d:", operation.bar_count);
  for (u32 i = 0; i < operation.bar_count; ++i)
    ZQM_LOG("ERR: ", "[%d] bufIdx=%d, barIdx=%d", i, operation.bars[i].buffer, operation.bars[i].index);
  ZQM_LOG("ERR: ", "Procedure Call buffer, total=%d:", count);
  for (u32 i = 0; i < count; ++i) ZQM_LOG("ERR: ", "[%d] bufIdx=%d", i, buffers[i].index);
  ZQM_LOG("ERR: ", "Kernel section: bufIdx=%d", record.kernel.index);
  ZQM_LOG("ERR: ", "TD section:     bufIdx=%d", record.text.index);
}
}  // namespace

_sEngineRequest* CQtxProgramManager::RunProcInternal(const ProcedureCall& call) {
  const CScopedLock guard(mutex);
  const ProgramEntry* const entry = GetProgInfo(call.program);
  Process* const process = entry ? GetProcInfo(call.process, call.program) : nullptr;
  if (!process || !is_valid_call(entry->program, call)) return nullptr;
  if (process->is_terminating) {
    LOG_REFUSAL("pProc->state == eProcessState_running");
    return nullptr;
  }
  if (!process->free_calls) {
    ZQM_WARNING(*this, "No resource for new Procedure call.");
    return nullptr;
  }
  const u32 slot = static_cast<u32>(std::countr_zero(process->free_calls));
  _sEngineRequest& request = process->requests[slot];
  request = {};
  request.id = slot;
  information_.reportProcedure(kRequestBuilt);
  if (!fill_request(request, *process, entry->program, call)) return nullptr;
  process->free_calls &= ~(1u << slot);
  return &request;
}

bool CQtxProgramManager::is_valid_call(const CQtxProgram& program, const ProcedureCall& call) const {
  if (call.buffer_count > kMaxCallBuffers) return REFUSED("call->nbfOfbuffers %d", call.buffer_count);
  if (verifyOnLoad && !verifyProcedure(program.sections(), call)) return false;
  for (const ProgramBuffer& buffer : buffers_of(call))
    if (!is_host_memory(buffer.address, buffer.size))
      return REFUSED("buffer 0x%llx is not the host's", as_long_long(buffer.address));
  if (call.procedure >= program.procedure_count())
    return REFUSED("call->procedureId < pProg->pProgram->procNbr");
  return call.priority < std::size(priorityMapping) ||
         REFUSED("call->priority < sizeof(priorityMapping)/sizeof(uint8_t)");
}

bool CQtxProgramManager::fill_request(_sEngineRequest& request, const Process& process,
                                      const CQtxProgram& program, const ProcedureCall& call) const {
  const u32 number = program.operation_of(call.procedure);
  const u32 type = program.getProcedureCallType(call.procedure);
  const Operation operation = program.operation(number);
  if (type == CQtxProgram::kUnknownValue) return false;
  request.is_software = type == ProcedureContent::kActions;
  if (request.is_software && number) {
    ZQM_MESSAGE("opId should be zero");
    return false;
  }
  if (!request.is_software && operation.type) return REFUSED("Operation[%d] is not for the engine", number);
  if (!fill_buffers(request, program, operation, buffers_of(call))) return false;

  request.hwSetInfo.tdAddress = process.descriptor(request.id, number);
  request.hwSetInfo.tdSectionSize = static_cast<u32>(program.sections().text.size());
  request.hwSetInfo.tdSize =
      request.is_software ? process.descriptor_capacity : program.first_descriptor(number).size;
  request.hwSetInfo.totTdNbr = program.getNbrOfTd(call.procedure);
  request.userWord = call.uuid;
  request.progId = call.program;
  request.procId = call.process;
  request.procedureId = call.procedure;
  request.hwPriority = priorityMapping[call.priority];
  request.dbgEventCfg = dbgEventCfg;
  request.auxValue = auxValue;
  return true;
}

bool CQtxProgramManager::fill_buffers(_sEngineRequest& request, const CQtxProgram& program,
                                      const Operation& operation,
                                      std::span<const ProgramBuffer> buffers) const {
  const auto output = std::ranges::find(buffers, kOutputBufferType, &ProgramBuffer::type);
  if (output != buffers.end()) {
    request.outBuffer = {output->address, static_cast<u32>(output->size), output->index};
    NEURAL_TRACE(*this, "Found an output here 0x%llx with size %d for bufIndex %d",
                 as_long_long(output->address), request.outBuffer.size, output->index);
  }
  SoftwareOperationBuffer brought[kMaxCallBuffers];
  std::ranges::transform(buffers, brought, [](const ProgramBuffer& buffer) {
    return SoftwareOperationBuffer{buffer.index, static_cast<u32>(buffer.address)};
  });
  if (!fill_base_addresses(request.hwSetInfo.bar, program, operation, {brought, buffers.size()}))
    return false;
  if (!request.is_software) return true;
  constexpr u32 kMax = SoftwareOperationBuffer::kMaxCount;
  if (buffers.size() >= kMax) return REFUSED("call->nbfOfbuffers < (32)");
  std::fill(brought + buffers.size(), brought + kMax, SoftwareOperationBuffer{kNoId, kNoId});
  std::copy_n(brought, kMax, request.swBuffers);
  return true;
}

// If several buffers have the same index, the last one is used.
bool CQtxProgramManager::fill_base_addresses(u32* bars, const CQtxProgram& program,
                                             const Operation& operation,
                                             std::span<const SoftwareOperationBuffer> buffers) const {
  if (operation.bar_count > Operation::kMaxBaseAddresses)
    return REFUSED("pOpItem->data.qtxOp.nbrOfLocalbarSetup <= 8");
  const ProgramLoadCommand& record = program.sections().record;
  for (u32 i = 0; i < operation.bar_count; ++i) {
    const auto [bar, index] = operation.bars[i];
    if (bar >= Operation::kMaxBaseAddresses) return REFUSED("barIndex < 8");
    const auto brought =
        std::ranges::find(buffers.rbegin(), buffers.rend(), index, &SoftwareOperationBuffer::index);
    if (brought != buffers.rend()) {
      bars[bar] = brought->address;
    } else if (record.text.index == index) {
      NEURAL_TRACE(*this, "BarIndex %d is for TD", bar);
      bars[bar] = static_cast<u32>(record.text.address);
    } else if (is_present(record.kernel) && record.kernel.index == index) {
      NEURAL_TRACE(*this, "BarIndex %d is for Kernel", bar);
      bars[bar] = static_cast<u32>(record.kernel.address);
    } else {
      log_missing_buffer(record, operation, i, buffers);
      return false;
    }
    NEURAL_TRACE(*this, "Bar[%d] has bufIndex %d with value 0x%x", bar, index, bars[bar]);
  }
  return true;
}

void CQtxProgramManager::updateReqBarTable(u32 program, u32 operation, const _sEngineRequest& request,
                                           u32* table, u32 count) const {
  ZQM_ASSERT_TEXT(count == Operation::kMaxBaseAddresses, "maxNumOfBar == 8");
  const CScopedLock guard(mutex);
  const ProgramEntry* const entry = GetProgInfo(program);
  if (entry && operation < entry->program.operation_count())
    fill_base_addresses(table, entry->program, entry->program.operation(operation), request.swBuffers);
}
