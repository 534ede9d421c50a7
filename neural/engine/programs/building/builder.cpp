#include "neural/engine/programs/building/builder.h"

#include <algorithm>
#include <optional>

#include "kernel/memory/cache.h"
#include "kernel/memory/page.h"
#include "neural/engine/programs/building/relocation.h"
#include "neural/framework/objects/logger.h"
#include "neural/framework/objects/text.h"

namespace {
constexpr u32 kDataAlignment = 6, kTextAlignment = 14;  // as powers of 2
constexpr u32 kMaxDescriptorSize = 4096;
constexpr u32 kEngineCoreCount = 16, kCoresPerOperation = 8;

constexpr u32 kHasBaseAddressFlag = DescriptorHeader::kHasBaseAddressFlag;
// Numbers of the base address registers.
constexpr u32 kInputBaseRegister = 0, kOutputBaseRegister = 1, kKernelBaseRegister = 3, kTextBaseRegister = 4;

template <typename T>
T& at(u64 address) {
  return *reinterpret_cast<T*>(address);
}

u64 total_size(const _sBufListScratch* list, u32 count) {
  constexpr u64 kSize = 1 << kDataAlignment;
  ZQM_ASSERT_TEXT(list, "bufList");
  ZQM_ASSERT_TEXT(count, "nbrBuf");
  u64 total = 0;
  for (u32 i = 0; i < count; ++i) total += round_up(list[i].size, kSize);
  return total;
}

// Allocates pieces of one of the program's buffers, in the order of the tasks.
class BufferAllocator {
 public:
  explicit BufferAllocator(const ProgramBuffer& buffer)
      : start_(buffer.address), left_{buffer.address, buffer.size} {}

  u32 add(const _sBufListScratch& data) {  // returns the offset in the buffer
    const u64 address = allocate(data.size);
    std::copy_n(&at<const u8>(data.address), data.size, &at<u8>(address));
    return static_cast<u32>(address - start_);
  }
  u32 add_zeros(u64 size) {
    const u64 address = allocate(size);
    std::fill_n(&at<u8>(address), size, u8{0});
    return static_cast<u32>(address - start_);
  }

 private:
  u64 allocate(u64 size) {
    const u64 address = left_.allocate(size, kDataAlignment);
    ZQM_ASSERT_TEXT(address, "__null != pBuf");
    return address;
  }
  const u64 start_;
  ScratchAllocator left_;
};

class ProgramBuilder {
 public:
  ProgramBuilder(ProgramLoadCommand& record, const ScratchAllocator& memory, const ProgramParts& parts)
      : record_(record), memory_(memory), parts_(parts) {}

  bool build(ProcedureCall& call) {
    return add_buffers(call) && add_descriptors() && add_operation() && add_procedure();
  }

 private:
  // Indices of the program's buffers.
  enum BufferIndex : u32 {
    kInputs = 1,
    kOutputs,
    kFirstOtherBuffer,
    kKernel,
    kDescriptors,
    kText,
    kOperations,
    kProcedures
  };

  // Adds a buffer to the program. Returns false if the memory is full.
  bool add(ProgramBuffer& buffer, u32 index, u32 type, u64 size, u32 alignment = 0) {
    buffer = {
        .valid = 1, .index = index, .type = type, .address = memory_.allocate(size, alignment), .size = size};
    return buffer.address;
  }
  bool add_buffers(ProcedureCall& call);
  bool add_descriptors();
  void relocate_transfers(TaskDescriptorBytes descriptor, u32 task);
  void write_header(TaskDescriptorBytes descriptor, u32 task);
  bool add_operation();
  bool add_procedure();

  ProgramLoadCommand& record_;
  ScratchAllocator memory_;
  const ProgramParts& parts_;
  ProgramBuffer* buffers_ = nullptr;
  std::optional<BufferAllocator> inputs_, outputs_, kernels_;
  // Current settings of the registers, which later tasks keep unless they change them.
  CommonConfiguration common_;
};

bool ProgramBuilder::add_buffers(ProcedureCall& call) {
  constexpr u32 kBuffers = 3, kMinOthers = 1024;
  if (!add(record_.generic, 0, 4, sizeof(GenericSection) + kBuffers * sizeof(ProgramBuffer))) return false;
  auto& generic = at<GenericSection>(record_.generic.address);
  generic = {.engines = 1, .cores = {kEngineCoreCount}, .count = kBuffers};
  buffers_ = &at<ProgramBuffer>(record_.generic.address + sizeof generic);
  const auto total = [this](const _sBufListScratch* list) { return total_size(list, parts_.count); };
  const u64 others = total(parts_.others);
  if (!add(buffers_[0], kInputs, 0, total(parts_.inputs), kDataAlignment) ||
      !add(buffers_[1], kOutputs, 1, total(parts_.outputs), kDataAlignment) ||
      !add(buffers_[2], kFirstOtherBuffer, 2, others ? others : kMinOthers, kDataAlignment) ||
      !add(record_.kernel, kKernel, 3, total(parts_.kernels), kDataAlignment))
    return false;
  inputs_.emplace(buffers_[0]);
  outputs_.emplace(buffers_[1]);
  kernels_.emplace(record_.kernel);
  call.buffer_count = kBuffers + 1;
  std::copy_n(buffers_, kBuffers, call.buffers);
  call.buffers[kBuffers] = record_.kernel;
  return true;
}

bool ProgramBuilder::add_descriptors() {
  const u32 count = parts_.count;
  ProgramBuffer& section = record_.descriptors;
  if (!add(section, kDescriptors, 4, sizeof(TaskDescriptorSection) + count * sizeof(TaskDescriptorProperty),
           kDataAlignment))
    return false;
  at<TaskDescriptorSection>(section.address).count = count;
  auto* const properties = &at<TaskDescriptorProperty>(section.address + sizeof(TaskDescriptorSection));
  TaskDescriptorBytes previous;
  for (u32 i = 0; i < count; ++i) {
    const auto [source, size] = parts_.descriptors[i];
    ZQM_ASSERT_TEXT(size && size <= kMaxDescriptorSize, "pTdList[i].size");
    const u64 address =
        memory_.allocate(kMaxDescriptorSize, i ? kDataAlignment : kTextAlignment, kTextAlignment);
    if (!address) return false;
    if (i == 0) record_.text = {.valid = 1, .index = kText, .type = 4, .address = address};
    record_.text.size = memory_.cursor - record_.text.address;

    const TaskDescriptorBytes descriptor(&at<u8>(address), size);
    std::copy_n(&at<const u8>(source), size, descriptor.data());
    relocate_transfers(descriptor, i);
    write_header(descriptor, i);
    trace_descriptor(descriptor);
    const u32 offset = static_cast<u32>(address - record_.text.address);
    properties[i] = {.task = 0, .offset = offset, .size = static_cast<u32>(size)};
    if (i) {
      link_to_next(previous, offset, static_cast<u32>(size));
      header_of(previous).engine.next = kHasBaseAddressFlag | kTextBaseRegister;
      KSQ_cache_clean(previous.data(), previous.size());
    }
    previous = descriptor;
  }
  KSQ_cache_clean(previous.data(), previous.size());
  return true;
}

void ProgramBuilder::relocate_transfers(TaskDescriptorBytes descriptor, u32 task) {
  const auto move = [](u32* start, const char* name, u32 to) {
    trace_relocation(name, "Addr", *start, to);
    *start = to;
  };
  const _sBufListScratch &input = parts_.inputs[task], &output = parts_.outputs[task];
  const _sBufListScratch& kernel = parts_.kernels[task];
  if (u32* const start = transfer_address_register(descriptor, kTileSourceRegister))
    move(start, "TileDMASrc", input.size ? inputs_->add(input) : 0);
  if (u32* const start = transfer_address_register(descriptor, kTileDestinationRegister))
    move(start, "TileDMADst", output.size ? outputs_->add_zeros(output.size) : 0);
  if (!kernel.size) return;
  const u32 offset = kernels_->add(kernel);
  // Moves the first transfer to the kernel's start, and the others by the same distance.
  std::optional<u32> shift;
  for (u32 i = 0; i < kKernelSourceCount; ++i) {
    u32* const start = transfer_address_register(descriptor, kernel_source_register(i));
    if (!start) continue;
    if (!shift) shift = offset - *start;
    move(start, FormattedText<20>().add("KernelDMASrc[%d]", i), *start + *shift);
  }
}

void ProgramBuilder::write_header(TaskDescriptorBytes descriptor, u32 task) {
  constexpr u32 kUnused = 3;
  DescriptorHeader& header = header_of(descriptor);
  header.identity.task = task;
  header.identity.network = 1;
  header.identity.follows = task > 0;
  header.identity.is_last = 0;
  if (task + 1 == parts_.count)
    header.events.log_events = EngineEvent::mask({EngineEvent::kFinished});
  else
    header.events.word = 0;
  if (const u32* const common = find_register(descriptor, CommonConfiguration::kRegisterIndex))
    common_.word = *common;
  header.engine.cores = common_.core_mask();
  header.engine.kernel = parts_.kernels[task].size ? kHasBaseAddressFlag | kKernelBaseRegister : kUnused;
  header.engine.source = parts_.inputs[task].size ? kHasBaseAddressFlag | kInputBaseRegister : 0;
  header.engine.destination =
      parts_.outputs[task].size ? kHasBaseAddressFlag | kOutputBaseRegister : kOutputBaseRegister;
}

bool ProgramBuilder::add_operation() {
  if (!add(record_.operations, kOperations, 4, sizeof(OperationSection) + sizeof(Operation))) return false;
  at<OperationSection>(record_.operations.address).count = 1;
  at<Operation>(record_.operations.address + sizeof(OperationSection)) = {
      .type = 0,
      .first_descriptor = 0,
      .first_size = static_cast<u16>(parts_.descriptors[0].size),
      .last_descriptor = static_cast<u16>(parts_.count - 1),
      .cores = kCoresPerOperation,
      .bar_count = 5,
      .bars = {{kInputBaseRegister, kInputs},
               {kOutputBaseRegister, kOutputs},
               {2, kFirstOtherBuffer},
               {kKernelBaseRegister, kKernel},
               {kTextBaseRegister, kText}}};
  return true;
}

bool ProgramBuilder::add_procedure() {
  constexpr u64 kContent = sizeof(ProcedureSection) + sizeof(Procedure), kMask = 48;
  constexpr u64 kSize = kMask + sizeof(EventMask);
  constexpr u32 kAlignment = 3;
  if (!add(record_.procedures, kProcedures, 4, kContent + kSize, kAlignment)) return false;
  const u64 address = record_.procedures.address;
  std::fill_n(&at<u8>(address), kContent + kSize, u8{0});
  at<ProcedureSection>(address).count = 1;
  at<Procedure>(address + sizeof(ProcedureSection)) = {kContent, kSize};
  at<ProcedureContent>(address + kContent) = {
      .type = ProcedureContent::kOperation, .event_masks = 1, .event_mask = kMask};
  at<EventMask>(address + kContent + kMask).count = 1;
  return true;
}
}  // namespace

bool BuildAProgramFromScratch(ProgramLoadCommand& record, ProcedureCall& call, ScratchAllocator memory,
                              const ProgramParts& parts) {
  record = {};
  call = {};
  return ProgramBuilder(record, memory, parts).build(call);
}
