// Describes a network for the neural engine and makes the program file that a compiler would produce. Tests can change
// every field of the file afterwards to make it invalid.
//
//   host::NeuralProgramFile file({.operations = {{.tasks = std::vector<host::NeuralTask>(3)}}});
//   file.operation(0).bar_count = 9;
#pragma once
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

#include "neural/protocol/program.h"
#include "soc/neural/task.h"

namespace host {

using NeuralFileContent = std::vector<std::byte>;

// Indices of the buffers that every network has.
constexpr u32 kNeuralTextBufferIndex = 1, kNeuralKernelBufferIndex = 2, kNeuralInputBufferIndex = 10,
              kNeuralOutputBufferIndex = 11;
constexpr u64 kNeuralBufferSize = 256;

struct NeuralTask {
  std::vector<soc::EngineTransfer> transfers;  // indexed by the transfer's number
  u32 cores = 1;                               // 1 or 2
  bool has_long_header = false;
  bool may_switch = false;  // the engine may switch to another network after this task
  u32 size = 0;             // minimum size of the task's descriptor in bytes
};
struct NeuralOperation {
  std::vector<NeuralTask> tasks;
  std::vector<Operation::BaseAddressRegister> bars{
      {0, kNeuralTextBufferIndex}, {1, kNeuralInputBufferIndex}, {2, kNeuralOutputBufferIndex}};
  u32 type = 0;  // only type 0 runs on the engine
};
struct NeuralProcedure {
  u32 operation = 0;
  // If not empty, the procedure is a list of actions and `operation` is ignored.
  std::vector<NeuralFileContent> actions;
};

struct NeuralNetwork {
  std::vector<NeuralOperation> operations;
  std::vector<NeuralProcedure> procedures{{}};
  std::vector<u32> more_buffers;  // indices of buffers besides input and output
  NeuralFileContent kernel;
  std::vector<NeuralFileContent> kernel_properties;
};

struct NeuralProgramFile {
  explicit NeuralProgramFile(const NeuralNetwork& network);

  NeuralFileContent generic, kernel, text, operations, procedures, kernel_properties, descriptors;

  GenericSection& head() { return at<GenericSection>(generic, 0); }
  ProgramBuffer& buffer(u32 index) { return entry<GenericSection, ProgramBuffer>(generic, index); }
  Operation& operation(u32 index) { return entry<OperationSection, Operation>(operations, index); }
  Procedure& procedure(u32 index) { return entry<ProcedureSection, Procedure>(procedures, index); }
  ProcedureContent& content(u32 index) { return at<ProcedureContent>(procedures, procedure(index).offset); }
  KernelProperty& kernel_property(u32 index) {
    return entry<KernelPropertySection, KernelProperty>(kernel_properties, index);
  }
  TaskDescriptorProperty& property(u32 index) {
    return entry<TaskDescriptorSection, TaskDescriptorProperty>(descriptors, index);
  }
  DescriptorHeader& header(u32 index) { return at<DescriptorHeader>(text, property(index).offset); }

  template <typename T>
  static T& at(NeuralFileContent& section, u64 offset) {
    if (offset > section.size() || sizeof(T) > section.size() - offset)
      throw std::out_of_range("offset " + std::to_string(offset) +
                              " is outside of the program's section of " + std::to_string(section.size()) +
                              " bytes");
    return reinterpret_cast<T&>(section[offset]);
  }

 private:
  template <typename Head, typename Entry>
  static Entry& entry(NeuralFileContent& section, u64 index) {
    return at<Entry>(section, sizeof(Head) + index * sizeof(Entry));
  }
  void write_buffers(const NeuralNetwork& network);
  void write_operations(const NeuralNetwork& network);
  void write_task(const NeuralTask& task, u32 number);
  void write_procedures(const NeuralNetwork& network);
  void write_kernel(const NeuralNetwork& network);
};

// Returns the record with which the host describes a buffer to the firmware.
constexpr ProgramBuffer describe_buffer(u32 index, u32 type, u64 address, u64 size) {
  return {.valid = 1,
          .unused = {},
          .index = index,
          .type = type,
          .unused2 = {},
          .address = address,
          .size = size,
          .unused3 = 0};
}

}  // namespace host
