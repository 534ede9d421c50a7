#include "host/neural/network.h"

#include <algorithm>
#include <bit>

namespace host {
namespace {
void append(NeuralFileContent& section, const auto& record) {
  const auto bytes = std::as_bytes(std::span(&record, 1));
  section.insert(section.end(), bytes.begin(), bytes.end());
}
void append(NeuralFileContent& section, const NeuralFileContent& bytes) {
  section.insert(section.end(), bytes.begin(), bytes.end());
}
u32 element_count(const auto& list) { return static_cast<u32>(list.size()); }

// Pads the section and returns the offset at which the next record begins.
u64 pad_section(NeuralFileContent& section) {
  constexpr u64 kAlignment = 8;
  section.resize((section.size() + kAlignment - 1) / kAlignment * kAlignment);
  return section.size();
}

NeuralFileContent encode_procedure(const NeuralProcedure& procedure) {
  NeuralFileContent content;
  if (procedure.actions.empty()) {
    append(content, ProcedureContent{.unused = 0,
                                     .type = ProcedureContent::kOperation,
                                     .event_masks = 1,
                                     .unused2 = {},
                                     .event_mask = sizeof(ProcedureContent)});
    EventMask mask{};
    mask.count = 1;
    mask.actions[0].operation = procedure.operation;
    append(content, mask);
    return content;
  }
  append(
      content,
      ProcedureContent{
          .unused = 0, .type = ProcedureContent::kActions, .event_masks = 0, .unused2 = {}, .event_mask = 0});
  content.resize(kActionCountOffset);
  append(content, element_count(procedure.actions));
  u64 at = kActionTableOffset + procedure.actions.size() * sizeof(ProcedureActionEntry);
  for (const NeuralFileContent& action : procedure.actions) {
    append(content, ProcedureActionEntry{static_cast<u32>(at), 0});
    at += action.size();
  }
  for (const NeuralFileContent& action : procedure.actions) append(content, action);
  return content;
}
}  // namespace

NeuralProgramFile::NeuralProgramFile(const NeuralNetwork& network) {
  write_buffers(network);
  write_operations(network);
  write_procedures(network);
  write_kernel(network);
}

void NeuralProgramFile::write_buffers(const NeuralNetwork& network) {
  GenericSection head{};
  head.engines = head.cores[0] = 1;
  head.count = 2 + element_count(network.more_buffers);
  append(generic, head);
  append(generic, describe_buffer(kNeuralInputBufferIndex, 0, 0, kNeuralBufferSize));
  append(generic, describe_buffer(kNeuralOutputBufferIndex, kOutputBufferType, 0, kNeuralBufferSize));
  for (const u32 index : network.more_buffers)
    append(generic, describe_buffer(index, 0, 0, kNeuralBufferSize));
}

void NeuralProgramFile::write_operations(const NeuralNetwork& network) {
  append(operations, OperationSection{element_count(network.operations)});
  append(descriptors, TaskDescriptorSection{0});
  for (const NeuralOperation& wanted : network.operations) {
    const u32 first = at<TaskDescriptorSection>(descriptors, 0).count;
    for (u32 i = 0; i < wanted.tasks.size(); ++i) write_task(wanted.tasks[i], i);
    Operation operation{};
    operation.type = wanted.type;
    operation.first_descriptor = static_cast<u16>(first);
    operation.last_descriptor = static_cast<u16>(first + wanted.tasks.size() - 1);
    operation.cores = 1;
    operation.bar_count = element_count(wanted.bars);
    std::ranges::copy(wanted.bars, operation.bars);
    append(operations, operation);
  }
}

// Each task's header contains the position of the next task.
void NeuralProgramFile::write_task(const NeuralTask& task, u32 number) {
  const u32 offset = static_cast<u32>(pad_section(text));
  qtx_TD_HEADER_t head{};
  head.identity.task = number;
  head.flags.is_long = task.has_long_header;
  head.flags.may_switch = task.may_switch;
  CommonConfiguration common;
  common.cores_log2 = static_cast<u32>(std::countr_zero(task.cores));
  head.engine.cores = common.core_mask();
  // Indices into the operation's base addresses: text, input, output, kernel.
  constexpr u32 kHasBaseAddressFlag = DescriptorHeader::kHasBaseAddressFlag;
  head.engine.next = kHasBaseAddressFlag | 0;
  head.engine.source = kHasBaseAddressFlag | 1;
  head.engine.destination = kHasBaseAddressFlag | 2;
  head.engine.kernel = kHasBaseAddressFlag | 3;
  append(text, static_cast<const DescriptorHeader&>(head));
  if (task.has_long_header) append(text, head.extension);
  if (common.word) {
    RegisterGroup group;
    group.first = CommonConfiguration::kRegisterIndex;
    append(text, group.word);
    append(text, common.word);
  }
  for (u32 i = 0; i < task.transfers.size(); ++i)
    append(text, soc::registers_of_transfer(i, task.transfers[i]));
  text.resize(std::max<u64>(text.size(), offset + task.size));

  const u32 size = static_cast<u32>(text.size()) - offset;
  TaskDescriptorSection& all = at<TaskDescriptorSection>(descriptors, 0);
  if (number) {
    DescriptorHeader& previous = header(all.count - 1);
    previous.next = offset;
    previous.chain.next_size = size / sizeof(u32) - 1;
  }
  ++all.count;
  append(descriptors, TaskDescriptorProperty{.task = number, .offset = offset, .size = size, .unused = {}});
}

void NeuralProgramFile::write_procedures(const NeuralNetwork& network) {
  const u32 count = element_count(network.procedures);
  append(procedures, ProcedureSection{count, 0});
  procedures.resize(procedures.size() + count * sizeof(Procedure));
  for (u32 i = 0; i < count; ++i) {
    const NeuralFileContent content = encode_procedure(network.procedures[i]);
    procedure(i) = {pad_section(procedures), content.size()};
    append(procedures, content);
  }
}

void NeuralProgramFile::write_kernel(const NeuralNetwork& network) {
  kernel = network.kernel;
  if (network.kernel_properties.empty()) return;
  const u32 count = element_count(network.kernel_properties);
  append(kernel_properties, KernelPropertySection{count, 0});
  kernel_properties.resize(kernel_properties.size() + count * sizeof(KernelProperty));
  for (u32 i = 0; i < count; ++i) {
    kernel_property(i) = {0, pad_section(kernel_properties), network.kernel_properties[i].size()};
    append(kernel_properties, network.kernel_properties[i]);
  }
}

}  // namespace host
