#include <algorithm>
#include <iterator>

#include "neural/engine/programs/checks/checker.h"
#include "neural/engine/programs/checks/refusal.h"
#include "neural/framework/memory/memory_layout.h"

namespace {
constexpr u32 kEngineCount = 1, kMaxCores = 2, kLastBufferType = 5;

bool is_inside(const ProgramBuffer& section, u64 end) {
  return section.address <= end && section.size <= end - section.address &&
         (!is_present(section) || section.address >= sys_shared_base);
}

// Checks that the ranges of a section are in order, do not overlap, and do not wrap around.
template <typename Table>
bool verify_ranges(const Table& ranges, const char* name) {
  const u32 count = ranges.count();
  const u64 limit = ranges.size(), needed = Table::size_for(count);
  if (limit < needed)
    return LOG_AND_REFUSE("%s section (%lu) is smaller than actual (%lu)!", name, limit, needed);
  u64 offset = 0, size = 0;  // offset and size of the previous range
  for (u32 i = 0; i < count; ++i) {
    const auto range = ranges[i];
    if (range.offset < offset || range.offset - offset < size)
      return LOG_AND_REFUSE("%s[%d] offset 0x%llx is overlapped with the previous offset 0x%llx len %lld!",
                            name, i, as_long_long(range.offset), as_long_long(offset), as_long_long(size));
    if (range.offset > limit || range.size > limit - range.offset)
      return LOG_AND_REFUSE("%s[%d] exceeds limit (offset, len) (0x%llx, %lld) section size %lu!", name, i,
                            as_long_long(range.offset), as_long_long(range.size), limit);
    offset = range.offset;
    size = range.size;
  }
  return true;
}
}  // namespace

bool verifyProgramSection(const ProgramLoadCommand& record) {
  const struct {
    const ProgramBuffer& section;
    const char* line;
  } sections[] = {
      {record.generic,
       "genericSection.buffer=0x%llx,       genericSection.size=%lld,       maxAddr=0x%llx\n"},
      {record.kernel, "kernelSection.buffer=0x%llx,        kernelSection.size=%lld,        maxAddr=0x%llx\n"},
      {record.text, "textSection.buffer=0x%llx,    textSection.size=%lld,    maxAddr=0x%llx\n"},
      {record.operations,
       "operationSection.buffer=0x%llx,     operationSection.size=%lld,     maxAddr=0x%llx\n"},
      {record.procedures,
       "procedureSection.buffer=0x%llx,     procedureSection.size=%lld,     maxAddr=0x%llx\n"},
      {record.kernel_properties,
       "kernelPropSection.buffer=0x%llx,    kernelPropSection.size=%lld,    maxAddr=0x%llx\n"},
      {record.descriptors, "textPropSection.buffer=0x%llx, textPropSection.size=%lld, maxAddr=0x%llx\n"},
  };
  const u64 end = sys_shared_base + sys_shared_size;
  if (std::ranges::all_of(sections, [=](const auto& each) { return is_inside(each.section, end); }))
    return true;
  for (const auto& [section, line] : sections) ZQM_LOG("ERR: ", line, section.address, section.size, end);
  return REFUSED("buffer address out of boundary, load_program failed");
}

bool verifyProgram(const ProgramSections& program) {
  const ProgramLoadCommand& record = program.record;
  if (!is_present(record.generic)) return REFUSED("[No] Generic Section");
  if (!is_present(record.text)) return REFUSED("[No] TD Section");
  if (!is_present(record.descriptors)) return REFUSED("[No] TD Prop Section");
  if (!is_present(record.operations)) return REFUSED("[No] Operation Section");
  if (!is_present(record.procedures)) return REFUSED("[No] Procedure Section");
  if (!verifyGenericSection(program.generic)) return REFUSED("[X] verifyGenericSection");
  if (!verifyOperationSection(program.operations)) return REFUSED("[X] verifyOperationSection");
  if (!verifyProcedureSection(program.procedures)) return REFUSED("[X] verifyProcedureSection");
  if (is_used(record.kernel_properties)) {
    if (!record.kernel_properties.address) return REFUSED("[X] kernelPropSection is valid but no buffer!");
    if (!verifyKernelPropSection(program.kernel_properties)) return REFUSED("[X] verifyKernelPropSection");
  }
  if (is_used(record.kernel) && !record.kernel.address)
    return REFUSED("[X] kernelSection is valid but no buffer!");
  if (!verifyDescriptorPropSection(program.descriptors, program.text))
    return REFUSED("[X] verifyDescriptorPropSection");
  if (!verifyDescriptors(program.descriptors, program.text, program.operations))
    return REFUSED("[X] verifyDescriptors");
  if (!verifyBAR(program)) return REFUSED("[X] verifyBAR");
  return true;
}

bool verifyGenericSection(const BufferTable& buffers) {
  const auto head = buffers.read<GenericSection>();
  if (head.engines != kEngineCount)
    return LOG_AND_REFUSE("maxQtxUsed %d :: Y59 maxQtxUsed should be %d!", head.engines, kEngineCount);
  if (head.cores[0] > kMaxCores)
    return LOG_AND_REFUSE("Generic QTX[%d] nbrOfNe %d exceeds Y59 max NE %d!", 0, head.cores[0], kMaxCores);
  if (head.count - 1 >= GenericSection::kMaxBuffers)
    return LOG_AND_REFUSE("totalBufferNbr %d :: range should 0 < # < ECVrbProgramMaxBuf (%d)!", head.count,
                          GenericSection::kMaxBuffers);
  const u64 needed = BufferTable::size_for(head.count);
  if (buffers.size() < needed)
    return LOG_AND_REFUSE("Generic section (%lu) is smaller than actual (%lu)!", buffers.size(), needed);
  for (u32 i = 0; i < head.count; ++i) {
    const ProgramBuffer buffer = buffers[i];
    if (!is_used(buffer)) return LOG_AND_REFUSE("Generic section buffer[%d] is not valid!", i);
    if (buffer.type > kLastBufferType)
      return LOG_AND_REFUSE("Generic section buffer[%d] is wrong type %d!", i, buffer.type);
  }
  return true;
}

namespace {
bool verify_operation(u32 i, const Operation& operation) {
  constexpr u32 kMaxDescriptors = 0xFFFF, kBars = std::size(Operation{}.bars);
  if (operation.type > Operation::kMaxType)
    return LOG_AND_REFUSE("Operation[%d] wrong opType %d!", i, operation.type);
  if (operation.type) return true;
  if (operation.cores > kMaxCores)
    return LOG_AND_REFUSE("Operation[%d] nbrOfNe %d exceeds Y59 max NE %d!", i, operation.cores, kMaxCores);
  if (operation.bar_count > kBars)
    return LOG_AND_REFUSE("Operation[%d] nbrOfLocalbarSetup %d exceeds EAnsProgramBarMaxIndex %d!", i,
                          operation.bar_count, kBars);
  for (u32 k = 0; k < operation.bar_count; ++k)
    if (operation.bars[k].index >= Operation::kMaxBaseAddresses)
      return LOG_AND_REFUSE("Operation[%d] bar[%d] index %d exceeds Y59 bar slots %d!", i, k,
                            operation.bars[k].index, Operation::kMaxBaseAddresses);
  const u32 descriptors = u32{operation.last_descriptor} - operation.first_descriptor + 1;
  if (descriptors > kMaxDescriptors)
    return LOG_AND_REFUSE("Number of TDs (%d) in one operation exceeds TQ's limit (%d)\n", descriptors,
                          kMaxDescriptors);
  return true;
}
}  // namespace

bool verifyOperationSection(const OperationTable& operations, u32* is_valid) {
  const u32 count = operations.count();
  const u64 needed = OperationTable::size_for(count);
  if (operations.size() < needed)
    return LOG_AND_REFUSE("Operation section (%lu) is smaller than actual (%lu)!", operations.size(), needed);
  if (count > OperationSection::kMaxOperations)
    return LOG_AND_REFUSE("Operation number %d exceeds MAX Operation number (%d)!", count,
                          OperationSection::kMaxOperations);
  for (u32 i = 0; i < count; ++i)
    if (!verify_operation(i, operations[i])) return false;
  if (is_valid) *is_valid = 1;
  return true;
}

bool verifyProcedureSection(const ProcedureTable& procedures) {
  const u32 count = procedures.count();
  if (count > ProcedureSection::kMaxProcedures)
    return LOG_AND_REFUSE("Procedure number %d exceeds MAX Procedure number (%d)!", count,
                          ProcedureSection::kMaxProcedures);
  return verify_ranges(procedures, "Procedure");
}

bool verifyKernelPropSection(const KernelPropertyTable& properties) {
  return verify_ranges(properties, "KernelProp");
}
