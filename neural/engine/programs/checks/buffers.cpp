#include "neural/engine/programs/checks/checker.h"
#include "neural/engine/programs/checks/refusal.h"

namespace {
const ProgramBuffer* kernel_of(const ProgramLoadCommand& record) {
  return is_used(record.kernel) ? &record.kernel : nullptr;
}

// Reads only the index, because each call searches the whole table for each of its buffers.
u32 index_of(const BufferTable& buffers, u32 i) {
  return buffers.read<u32>(BufferTable::size_for(i) + offsetof(ProgramBuffer, index));
}

// Logs all buffers that a buffer index could refer to.
void log_buffers(const BufferTable& buffers, const ProgramBuffer& text, const ProgramBuffer* kernel) {
  for (u32 i = 0; i < buffers.count(); ++i)
    ZQM_LOG("ERR: ", "Generic : [%d] bufferIndex %d", i, index_of(buffers, i));
  ZQM_LOG("ERR: ", "TD : bufferIndex %d", text.index);
  if (kernel) ZQM_LOG("ERR: ", "Kernel : bufferIndex %d", kernel->index);
}

// Returns how many buffers have this index; 2 means two or more.
u32 count_buffers(u32 index, const BufferTable& buffers, const ProgramBuffer& text,
                  const ProgramBuffer* kernel) {
  u32 found = (text.index == index) + (kernel && kernel->index == index);
  for (u32 i = 0; i < buffers.count() && found < 2; ++i) found += index_of(buffers, i) == index;
  return found;
}
}  // namespace

bool checkBarEachQtxOp(const Operation& operation, const BufferTable& buffers, const ProgramBuffer& text,
                       const ProgramBuffer* kernel) {
  constexpr u32 kMax = Operation::kMaxBaseAddresses;
  const u32 count = operation.bar_count;
  if (count > kMax)
    return LOG_AND_REFUSE("Operation BAR setup number %d is exceed MAX_BAR_SLOTS %d!", count, kMax);
  for (u32 k = 0; k < count; ++k) {
    const auto [index, buffer] = operation.bars[k];
    if (index >= kMax) return LOG_AND_REFUSE("BAR[%d] index %d should <= %d!", k, index, kMax);
    const u32 found = count_buffers(buffer, buffers, text, kernel);
    if (found == 1) continue;
    if (found)
      ZQM_LOG("ERR: ", VERIFICATION_PREFIX "BAR[%d] bufferIndex %d is matched with buffers more than one!", k,
              buffer);
    else
      ZQM_LOG("ERR: ", VERIFICATION_PREFIX "BAR[%d] bufferIndex %d is NOT matched with any buffer!", k,
              buffer);
    for (u32 i = 0; i < count; ++i)
      ZQM_LOG("ERR: ", "BAR[%d] barIndex %d : bufferIndex %d", i, operation.bars[i].index,
              operation.bars[i].buffer);
    log_buffers(buffers, text, kernel);
    return false;
  }
  return true;
}

bool verifyBAR(const ProgramSections& program) {
  const ProgramLoadCommand& record = program.record;
  if (!is_present(record.operations)) return REFUSED("program->operationSection.valid");
  if (!is_present(record.generic)) return REFUSED("program->genericSection.valid");
  if (!program.generic.count()) return REFUSED("generic->totalBufferNbr > 0");
  if (!is_used(record.text)) return REFUSED("program->textSection.valid");
  if (!record.text.size) return REFUSED("program->textSection.size");
  if (is_used(record.kernel) && !record.kernel.size) return REFUSED("program->kernelSection.size");
  for (u32 i = 0; i < program.operations.count(); ++i) {
    const Operation operation = program.operations[i];
    if (operation.type == 0 && !checkBarEachQtxOp(operation, program.generic, record.text, kernel_of(record)))
      return LOG_AND_REFUSE("Operation[%d] BAR setup is wrong!", i);
  }
  return true;
}

namespace {
bool verify_call_buffer(const ProgramSections& program, const ProcedureCall& call, u32 i) {
  const ProgramBuffer& buffer = call.buffers[i];
  const ProgramBuffer *text = &program.record.text, *kernel = kernel_of(program.record);
  const u32 index = buffer.index, count = program.generic.count();
  const auto refused_number = [&](const char* why) {
    ZQM_LOG("ERR: ", why, i, index);
    for (u32 k = 0; k < call.buffer_count; ++k)
      ZQM_LOG("ERR: ", "sCVrbCmdProcedureCall [%d] : bufferIndex %d", k, call.buffers[k].index);
    log_buffers(program.generic, *text, kernel);
    return false;
  };
  const auto find = [&](u32 from) {
    while (from < count && index_of(program.generic, from) != index) ++from;
    return from;
  };

  if (!is_used(buffer) || !buffer.size)
    return LOG_AND_REFUSE("sCVrbCmdProcedureCall buffer[%d] is not valid!", i);
  if (kernel && kernel->index == index)
    return refused_number(VERIFICATION_PREFIX
                          "sCVrbCmdProcedureCall buffer[%d]:index[%d] SHOULD not match with Kernel!");
  if (text->index == index)
    return refused_number(VERIFICATION_PREFIX
                          "sCVrbCmdProcedureCall buffer[%d]:index[%d] SHOULD not match with TD!");
  const u32 found = find(0);
  if (found == count)
    return refused_number(VERIFICATION_PREFIX
                          "sCVrbCmdProcedureCall buffer[%d]:index[%d] is not matched with any of buffers!");
  const ProgramBuffer wanted = program.generic[found];
  if (!is_used(wanted) || !wanted.size)
    return LOG_AND_REFUSE("sCVrbCmdProcedureCall buffer[%d]:index[%d]=>Generic:buffer[%d]. But not valid!", i,
                          index, found);
  if (buffer.size < wanted.size)
    return LOG_AND_REFUSE(
        "sCVrbCmdProcedureCall buffer[%d]:index[%d](%lld)=>Generic:buffer[%d](%lld). But wrong size!", i,
        index, as_long_long(buffer.size), found, as_long_long(wanted.size));
  if (find(found + 1) != count)
    return refused_number(VERIFICATION_PREFIX
                          "sCVrbCmdProcedureCall buffer[%d]:index[%d] is matched more than one!");
  return true;
}
}  // namespace

bool verifyProcedure(const ProgramSections& program, const ProcedureCall& call) {
  if (call.buffer_count - 1 >= kMaxCallBuffers)
    return LOG_AND_REFUSE("sCVrbCmdProcedureCall nbfOfbuffers %d (range 1 <= # <= 64)!", call.buffer_count);
  for (u32 i = 0; i < call.buffer_count; ++i)
    if (!verify_call_buffer(program, call, i)) return false;
  return true;
}
