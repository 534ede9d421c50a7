#include "neural/engine/programs/program.h"

#include <algorithm>

#include "neural/framework/objects/logger.h"

namespace {
// Says what is wrong.
#define check(holds, ...) ((holds) || (ZQM_TELL("ERR: ", __VA_ARGS__), false))

bool is_there(const ProgramBuffer& section) { return section.valid & 1 && section.address; }

// Each of the engine's descriptors is at most as long as the one before it can say.
constexpr u32 kLargestDescriptor = 1024;

bool check_descriptor(u32 index, const DescriptorProperty& property, u64 text_size) {
  return check(property.size >= sizeof(DescriptorHeader) && property.size <= kLargestDescriptor &&
                   property.size % sizeof(u32) == 0,
               "TD[%d] has a wrong len %d", index, property.size) &&
         check(property.offset <= text_size && property.size <= text_size - property.offset,
               "TD[%d] exceeds limit (offset, len) (0x%x, %d) section size %zu!", index, property.offset,
               property.size, std::size_t{text_size});
}

// What the firmware decides about a descriptor, whatever the host wrote: which events come, and where the chain ends.
void complete(DescriptorHeader& header, bool is_first, const DescriptorProperty* next) {
  constexpr u32 kAddressError = 0x2000, kFinished = 0x0022;
  constexpr u32 kStartFinishSwitch = 0x0068, kDebugEvents = 0x1C00;
  header.identity.network = 1;
  header.identity.follows = !is_first;
  header.identity.is_last = !next;
  if (next) {
    header.events.word = kAddressError;
    header.chain.next_size = next->size / sizeof(u32) - 1;
    header.next = next->offset;
  } else {
    header.events.log_events = kAddressError | kFinished;
    header.next = 0;
  }
  header.debug.debug_events = kDebugEvents | (is_first || !next ? kStartFinishSwitch : 0);
}
}  // namespace

bool Program::load(const ProgramLoad& record) {
  text_ = {record.text.index, record.text.address, record.text.size};
  kernel_ = {};
  if (record.kernel.valid & 1) {
    kernel_ = {record.kernel.index, record.kernel.address, record.kernel.size};
    if (!check(is_host_memory(kernel_.address, kernel_.size), "[X] kernelSection")) return false;
  }
  return check(is_there(record.generic), "[No] Generic Section") &&
         check(is_there(record.text), "[No] TD Section") &&
         check(is_there(record.descriptors), "[No] TD Prop Section") &&
         check(is_there(record.operations), "[No] Operation Section") &&
         check(is_there(record.procedures), "[No] Procedure Section") &&
         check(load_buffers(record.generic), "[X] verifyGenericSection") &&
         check(load_operations(record), "[X] verifyOperationSection") &&
         check(load_procedures(record.procedures), "[X] verifyProcedureSection");
}

bool Program::load_buffers(const ProgramBuffer& section) {
  const HostMemory memory(section.address, section.size);
  const auto head = memory.read<GenericSection>();
  buffer_count_ = head.buffer_count;
  if (!check(head.engines == 1, "maxQtxUsed %d :: Y59 maxQtxUsed should be %d!", head.engines, 1) ||
      !check(buffer_count_ - 1 < GenericSection::kMostBuffers,
             "totalBufferNbr %d :: range should 0 < # < ECVrbProgramMaxBuf (%d)!", buffer_count_,
             GenericSection::kMostBuffers))
    return false;
  for (u32 i = 0; i < buffer_count_; ++i) {  // behind the section's end, none is valid
    const auto buffer = memory.read<ProgramBuffer>(sizeof head + i * sizeof(ProgramBuffer));
    if (!check(buffer.valid & 1, "Generic section buffer[%d] is not valid!", i)) return false;
    buffers_[i] = {buffer.index, buffer.address, buffer.size};
  }
  return true;
}

const Program::Section* Program::find_buffer(u32 index) const {
  const Section* found = nullptr;
  const auto look = [&](const Section& section) {
    if (section.index != index) return true;
    if (found) return false;
    found = &section;
    return true;
  };
  bool is_single = look(text_) && (!kernel_.size || look(kernel_));
  for (u32 i = 0; i < buffer_count_; ++i) is_single = is_single && look(buffers_[i]);
  return is_single ? found : nullptr;
}

bool Program::load_operations(const ProgramLoad& record) {
  const HostMemory memory(record.operations.address, record.operations.size);
  const HostMemory properties(record.descriptors.address, record.descriptors.size),
      text(text_.address, text_.size);
  operation_count_ = std::max(memory.read<u32>(), 1u);
  if (!check(operation_count_ - 1 < Operation::kMost,
             "Operation number %d exceeds MAX Operation number (%d)!", operation_count_, Operation::kMost) ||
      !check(memory.size() >= sizeof(u32) + operation_count_ * sizeof(Operation),
             "Operation section (%zu) is smaller than actual", std::size_t{memory.size()}))
    return false;
  for (u32 i = 0; i < operation_count_; ++i) {
    auto operation = memory.read<Operation>(sizeof(u32) + i * sizeof(Operation));
    if (operation_count_ == 1) {  // a single one has all descriptors, whatever it says
      operation.first_descriptor = 0;
      operation.last_descriptor = static_cast<u16>(properties.read<u32>() - 1);
    }
    if (!check(load_operation(operation, properties, text, operations_[i]), "Operation[%d] is wrong", i))
      return false;
  }
  return true;
}

bool Program::load_operation(const Operation& from, const HostMemory& properties, const HostMemory& text,
                             EngineOperation& operation) {
  const u32 total = properties.read<u32>(), first = from.first_descriptor, last = from.last_descriptor;
  if (!check(from.type == 0, "wrong opType %d!", from.type) ||
      !check(first <= last && last < total, "TD index wrong : start:end (%d:%d) TD total %d", first, last,
             total) ||
      !check(from.bar_count <= Operation::kMostBars,
             "Operation BAR setup number %d is exceed MAX_BAR_SLOTS %d!", from.bar_count,
             Operation::kMostBars))
    return false;

  for (u32 i = 0; i < from.bar_count; ++i) {
    const auto& bar = operation.bars[i] = from.bars[i];
    if (!check(bar.index < Operation::kMostBars, "BAR[%d] index %d should <= %d!", i, bar.index,
               Operation::kMostBars) ||
        !check(find_buffer(bar.buffer), "BAR[%d] bufferIndex %d is NOT matched with any buffer!", i,
               bar.buffer))
      return false;
  }

  const auto property = [&](u32 index) {
    return properties.read<DescriptorProperty>(sizeof(u32) + index * sizeof(DescriptorProperty));
  };
  auto here = property(first);
  if (!check_descriptor(first, here, text.size())) return false;
  operation.descriptor_count = last - first + 1;
  operation.bar_count = from.bar_count;
  operation.first = here.offset;
  operation.first_size = here.size;
  for (u32 i = first;; ++i) {
    auto header = text.read<DescriptorHeader>(here.offset);
    const u32 task = header.identity.task;
    if (!check(task == here.task && task == i - first, "TD[%d] (headerTID:TdPropTID:index)=(%d:%d:%d)", i,
               task, here.task, i - first))
      return false;
    if (i == last) {
      complete(header, i == first, nullptr);
      text.write(header, here.offset);
      return true;
    }
    const auto next = property(i + 1);
    if (!check_descriptor(i + 1, next, text.size())) return false;
    complete(header, i == first, &next);
    text.write(header, here.offset);
    here = next;
  }
}

bool Program::load_procedures(const ProgramBuffer& section) {
  const HostMemory memory(section.address, section.size);
  constexpr u64 kHead = 2 * sizeof(u32);
  procedure_count_ = memory.read<u32>();
  if (!check(procedure_count_ <= Procedure::kMost, "%d procedures", procedure_count_)) return false;
  for (u32 i = 0; i < procedure_count_; ++i) {
    const auto procedure = memory.read<Procedure>(kHead + i * sizeof(Procedure));
    const auto content = memory.read<ProcedureContent>(procedure.offset);
    const auto mask = memory.read<EventMask>(procedure.offset + content.event_mask);
    procedures_[i] = operation_count_ == 1 ? 0 : mask.operation;
    if (!check(procedure.size <= memory.size() && procedure.offset <= memory.size() - procedure.size,
               "Procedure[%d] exceeds limit", i) ||
        !check(content.type == 0 && content.event_masks == 1, "Procedure[%d] has type %d", i, content.type) ||
        !check(procedures_[i] < operation_count_, "procInfo[i].operationIndex < operationNbr"))
      return false;
  }
  return true;
}

bool Program::check_buffers(const ProcedureCall& call) const {
  if (!check(call.buffer_count - 1 < kCallBuffers,
             "sCVrbCmdProcedureCall nbfOfbuffers %d (range 1 <= # <= 64)!", call.buffer_count))
    return false;
  for (u32 i = 0; i < call.buffer_count; ++i) {
    const auto& buffer = call.buffers[i];
    const Section* const wanted = find_buffer(buffer.index);
    if (!check(buffer.valid & 1 && is_host_memory(buffer.address, buffer.size),
               "sCVrbCmdProcedureCall buffer[%d] is not valid!", i) ||
        !check(wanted && wanted != &text_ && wanted != &kernel_,
               "sCVrbCmdProcedureCall buffer[%d]:index[%d] is not matched with any of buffers!", i,
               buffer.index) ||
        !check(buffer.size >= wanted->size, "sCVrbCmdProcedureCall buffer[%d]:index[%d] But wrong size!", i,
               buffer.index))
      return false;
  }
  return true;
}

const Program::EngineOperation* Program::prepare(const ProcedureCall& call,
                                                 u32 (&bars)[Operation::kMostBars]) const {
  if (!check(call.procedure < procedure_count_, "call->procedureId < pProg->pProgram->procNbr") ||
      !check_buffers(call))
    return nullptr;
  const EngineOperation& operation = operations_[procedures_[call.procedure]];
  for (u32 i = 0; i < operation.bar_count; ++i) {
    const auto [index, wanted] = operation.bars[i];
    u64 address = wanted == text_.index                     ? text_.address
                  : kernel_.size && wanted == kernel_.index ? kernel_.address
                                                            : 0;
    for (u32 j = 0; j < call.buffer_count; ++j)
      if (call.buffers[j].index == wanted) address = call.buffers[j].address;
    if (!check(address, "Error! The bufIdx in the operation doesn't exist")) return nullptr;
    bars[index] = static_cast<u32>(address);
  }
  return &operation;
}
