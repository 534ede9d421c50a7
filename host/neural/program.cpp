#include "host/neural/program.h"

#include <algorithm>

namespace host {

NeuralProgram::NeuralProgram(SharedMemory& memory, const NeuralProgramFile& file) {
  const struct {
    const NeuralFileContent& content;
    Buffer& buffer;
    ProgramBuffer& descriptor;
    u32 index = 0;
  } sections[] = {{file.generic, generic, record.generic},
                  {file.kernel, kernel, record.kernel, kNeuralKernelBufferIndex},
                  {file.text, text, record.text, kNeuralTextBufferIndex},
                  {file.operations, operations, record.operations},
                  {file.procedures, procedures, record.procedures},
                  {file.kernel_properties, kernel_properties, record.kernel_properties},
                  {file.descriptors, descriptors, record.descriptors}};
  for (const auto& [content, buffer, descriptor, index] : sections) {
    if (content.empty()) continue;
    const Buffer pages = memory.allocate(content.size());
    buffer = {pages.address, pages.bytes.first(content.size())};  // limit the buffer to the section's size
    std::ranges::copy(content, buffer.bytes.begin());
    descriptor = describe_buffer(index, 0, buffer.address, content.size());
  }
}

NeuralProgram::NeuralProgram(SharedMemory& memory, u32 tasks)
    : NeuralProgram(memory, NeuralProgramFile({.operations = {{.tasks = std::vector<NeuralTask>(tasks)}}})) {}

NeuralProgramCall::operator ProcedureCall() const {
  ProcedureCall call{};
  call.program = program;
  call.process = process;
  call.procedure = procedure;
  call.priority = priority;
  call.uuid = uuid;
  call.buffer_count = 2;
  call.buffers[0] = describe_buffer(kNeuralInputBufferIndex, 0, input, kNeuralBufferSize);
  call.buffers[1] = describe_buffer(kNeuralOutputBufferIndex, kOutputBufferType, output, kNeuralBufferSize);
  return call;
}

}  // namespace host
