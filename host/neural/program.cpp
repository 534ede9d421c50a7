#include "host/neural/program.h"

namespace host {
namespace {
ProgramBuffer describe(u32 index, u32 type, u64 address, u64 size) {
  return {.valid = 1,
          .unused = {},
          .index = index,
          .type = type,
          .unused2 = {},
          .address = address,
          .size = size,
          .unused3 = 0};
}
ProgramBuffer section(const Buffer& buffer, u32 index = 0) {
  return describe(index, 0, buffer.address, buffer.bytes.size());
}
// No more than it needs, so that its end is a section's end.
Buffer allocate(SharedMemory& memory, u64 size) {
  const Buffer pages = memory.allocate(size);
  return {pages.address, pages.bytes.first(size)};
}
}  // namespace

NeuralProgram::NeuralProgram(SharedMemory& memory, u32 count) {
  write_generic(memory);
  write_descriptors(memory, count);
  write_operation(memory, count);
  write_procedure(memory);
  record.generic = section(generic);
  record.text = section(text, kText);
  record.operations = section(operations);
  record.procedures = section(procedures);
  record.descriptors = section(descriptors);
}

void NeuralProgram::write_generic(SharedMemory& memory) {
  generic = allocate(memory, sizeof(GenericSection) + 2 * sizeof(ProgramBuffer));
  auto& content = generic.at<GenericSection>();
  content.engines = content.cores[0] = 1;
  content.buffer_count = 2;
  generic.at<ProgramBuffer>(sizeof content) = describe(kInput, 0, 0, kBufferSize);
  generic.at<ProgramBuffer>(sizeof content + sizeof(ProgramBuffer)) =
      describe(kOutput, kOutputBuffer, 0, kBufferSize);
}

void NeuralProgram::write_descriptors(SharedMemory& memory, u32 count) {
  constexpr u32 kSize = 64;
  text = allocate(memory, count * kSize);
  descriptors = allocate(memory, sizeof(u32) + count * sizeof(DescriptorProperty));
  descriptors.at<u32>() = count;
  for (u32 i = 0; i < count; ++i) {
    text.at<DescriptorHeader>(i * kSize).identity.task = i;
    const DescriptorProperty property{.task = i, .offset = i * kSize, .size = kSize, .unused = {}};
    descriptors.at<DescriptorProperty>(sizeof(u32) + i * sizeof property) = property;
  }
}

void NeuralProgram::write_operation(SharedMemory& memory, u32 count) {
  operations = allocate(memory, sizeof(u32) + sizeof(Operation));
  operations.at<u32>() = 1;
  auto& operation = operations.at<Operation>(sizeof(u32));
  operation.last_descriptor = static_cast<u16>(count - 1);
  operation.cores = 1;
  operation.bar_count = 3;
  operation.bars[0] = {0, kText};
  operation.bars[1] = {1, kInput};
  operation.bars[2] = {2, kOutput};
}

void NeuralProgram::write_procedure(SharedMemory& memory) {
  constexpr u64 kHead = 2 * sizeof(u32), kContent = kHead + sizeof(Procedure);
  procedures = allocate(memory, kContent + sizeof(ProcedureContent) + sizeof(EventMask));
  procedures.at<u32>() = 1;
  procedures.at<Procedure>(kHead) = {kContent, sizeof(ProcedureContent) + sizeof(EventMask)};
  auto& content = procedures.at<ProcedureContent>(kContent);
  content.event_masks = 1;
  content.event_mask = sizeof content;
  procedures.at<EventMask>(kContent + sizeof content).actions = 1;
}

NeuralCall::operator ProcedureCall() const {
  ProcedureCall call{};
  call.program = program;
  call.process = process;
  call.priority = priority;
  call.uuid = uuid;
  call.buffer_count = 2;
  call.buffers[0] = describe(NeuralProgram::kInput, 0, input, NeuralProgram::kBufferSize);
  call.buffers[1] = describe(NeuralProgram::kOutput, kOutputBuffer, output, NeuralProgram::kBufferSize);
  return call;
}

}  // namespace host
