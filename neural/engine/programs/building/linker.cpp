#include "neural/engine/programs/building/linker.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "kernel/memory/cache.h"
#include "kernel/memory/page.h"
#include "neural/engine/programs/building/relocation.h"
#include "neural/framework/objects/logger.h"
#include "neural/framework/objects/text.h"

namespace {
constexpr u32 kSectionAlignment = 12;   // alignment of sections, as a power of 2
constexpr u64 kContentAlignment = 256;  // alignment of texts and kernels within their section

// A section that is being written.
template <typename Head, typename Entry>
class TableWriter {
 public:
  explicit TableWriter(const ProgramBuffer& section)
      : start_(section.address), end_(section.address + section.size) {}

  Head& head() const { return *reinterpret_cast<Head*>(start_); }
  void append(const Entry& entry) const {
    const u64 address = start_ + sizeof(Head) + head().count++ * sizeof(Entry);
    ZQM_ASSERT(address + sizeof entry <= end_);
    std::memcpy(reinterpret_cast<void*>(address), &entry, sizeof entry);
  }

 private:
  const u64 start_, end_;
};

class ProgramLinker {
 public:
  ProgramLinker(std::span<const ProgramPart> parts, ScratchAllocator& memory);
  ProgramLoadCommand& link();

 private:
  // Indices of the new program's buffers.
  enum BufferIndex : u32 {
    kGeneric = 1,
    kKernel,
    kText,
    kOperations,
    kProcedures,
    kDescriptors,
    kFirstBuffer
  };

  ProgramLoadCommand& allocate_load_record(ScratchAllocator& memory);
  void add_buffers(const BufferTable& buffers);
  void add_descriptors(const ProgramSections& part);
  void add_operations(const ProgramSections& part);
  u32 new_buffer_number(const ProgramSections& part, u32 buffer) const;
  void add_procedures(const ProcedureTable& procedures);
  void add_procedure_content(const MemoryView& content);

  const std::span<const ProgramPart> parts_;
  ProgramLoadCommand& record_;
  const TableWriter<GenericSection, ProgramBuffer> buffers_;
  const TableWriter<OperationSection, Operation> operations_;
  const TableWriter<ProcedureSection, Procedure> procedures_;
  const TableWriter<TaskDescriptorSection, TaskDescriptorProperty> descriptors_;

  // Positions of the current part's entries in the new program.
  u32 first_buffer_ = 0, first_operation_ = 0, first_descriptor_ = 0;
  u32 kernel_ = 0, text_ = 0;  // offsets of the current part's kernel and text in their sections
  u64 content_;                // position of the next ProcedureContent in the new procedure section
};

template <typename Size>
u64 sum(std::span<const ProgramPart> parts, Size size) {
  return std::accumulate(parts.begin(), parts.end(), u64{0},
                         [=](u64 total, const ProgramPart& part) { return total + size(part); });
}
void copy(const MemoryView& from, const ProgramBuffer& section, u64 offset) {
  ZQM_ASSERT(offset + from.size() <= section.size);
  from.read(0, reinterpret_cast<void*>(section.address + offset), from.size());
}

ProgramLinker::ProgramLinker(std::span<const ProgramPart> parts, ScratchAllocator& memory)
    : parts_(parts),
      record_(allocate_load_record(memory)),
      buffers_(record_.generic),
      operations_(record_.operations),
      procedures_(record_.procedures),
      descriptors_(record_.descriptors),
      content_(ProcedureTable::size_for(static_cast<u32>(
          sum(parts, [](const ProgramPart& part) { return part.sections.procedures.count(); })))) {}

ProgramLoadCommand& ProgramLinker::allocate_load_record(ScratchAllocator& memory) {
  const u64 address = memory.allocate(sizeof(ProgramLoadCommand), kSectionAlignment);
  ZQM_ASSERT_TEXT(address, "pNewProg");
  auto& record = *reinterpret_cast<ProgramLoadCommand*>(address);
  const auto add = [&](ProgramBuffer& section, u32 index, auto size) {
    const u64 total = sum(parts_, size);
    section = {
        .valid = 1, .index = index, .address = memory.allocate(total, kSectionAlignment), .size = total};
    ZQM_ASSERT_TEXT(section.address, "pMemory");
  };
  using Part = const ProgramPart&;
  add(record.generic, kGeneric, [](Part part) { return part.sections.generic.size(); });
  add(record.kernel, kKernel, [](Part part) { return round_up(part.kernel.size(), kContentAlignment); });
  add(record.text, kText, [](Part part) { return round_up(part.sections.text.size(), kContentAlignment); });
  add(record.operations, kOperations, [](Part part) { return part.sections.operations.size(); });
  add(record.procedures, kProcedures, [](Part part) { return part.sections.procedures.size(); });
  add(record.descriptors, kDescriptors, [](Part part) { return part.sections.descriptors.size(); });
  return record;
}

ProgramLoadCommand& ProgramLinker::link() {
  for (const auto& [sections, kernel] : parts_) {
    first_buffer_ = buffers_.head().count;
    first_operation_ = operations_.head().count;
    first_descriptor_ = descriptors_.head().count;
    add_buffers(sections.generic);
    copy(kernel, record_.kernel, kernel_);
    copy(sections.text, record_.text, text_);
    add_descriptors(sections);
    add_operations(sections);
    add_procedures(sections.procedures);
    kernel_ += static_cast<u32>(round_up(kernel.size(), kContentAlignment));
    text_ += static_cast<u32>(round_up(sections.text.size(), kContentAlignment));
  }
  return record_;
}

void ProgramLinker::add_buffers(const BufferTable& buffers) {
  GenericSection& head = buffers_.head();
  const u32 engines = buffers.read<u32>(offsetof(GenericSection, engines));
  head.engines = std::max(head.engines, engines);
  for (u32 i = 0; i < std::min<u64>(engines, std::size(head.cores)); ++i)
    head.cores[i] =
        std::max(head.cores[i], buffers.read<u32>(offsetof(GenericSection, cores) + i * sizeof(u32)));
  for (u32 i = 0; i < buffers.count(); ++i) {
    ProgramBuffer buffer = buffers[i];
    buffer.index = kFirstBuffer + head.count;
    buffers_.append(buffer);
  }
}

void ProgramLinker::add_descriptors(const ProgramSections& part) {
  const auto moved = [&](u32 index) {
    TaskDescriptorProperty property = part.descriptors[index];
    ZQM_ASSERT(u64{property.offset} + property.size <= part.text.size());
    property.task += first_descriptor_;
    property.offset += text_;
    return property;
  };
  for (u32 i = 0, count = part.descriptors.count(); i < count; ++i) {
    const TaskDescriptorProperty here = moved(i);
    const TaskDescriptorBytes descriptor(reinterpret_cast<u8*>(record_.text.address + here.offset),
                                         here.size);
    for (u32 k = 0; k < kKernelSourceCount; ++k)
      if (u32* const start = transfer_address_register(descriptor, kernel_source_register(k))) {
        trace_relocation(FormattedText<20>().add("KernelDMASrc[%d]", k), "offset", *start, *start + kernel_);
        *start += kernel_;
      }
    if (i + 1 < count) {
      const TaskDescriptorProperty next = moved(i + 1);
      link_to_next(descriptor, next.offset, next.size);
    }
    KSQ_cache_clean(descriptor.data(), descriptor.size());
    trace_descriptor(descriptor);
    descriptors_.append(here);
  }
}

void ProgramLinker::add_operations(const ProgramSections& part) {
  for (u32 i = 0; i < part.operations.count(); ++i) {
    Operation operation = part.operations[i];
    operation.first_descriptor = static_cast<u16>(operation.first_descriptor + first_descriptor_);
    operation.last_descriptor = static_cast<u16>(operation.last_descriptor + first_descriptor_);
    operation.first_size = static_cast<u16>(part.descriptors[0].size);
    for (u32 k = 0; k < std::min<u64>(operation.bar_count, std::size(operation.bars)); ++k)
      operation.bars[k].buffer = new_buffer_number(part, operation.bars[k].buffer);
    operations_.append(operation);
  }
}

u32 ProgramLinker::new_buffer_number(const ProgramSections& part, u32 buffer) const {
  for (u32 i = 0; i < part.generic.count(); ++i)
    if (part.generic[i].index == buffer) return kFirstBuffer + first_buffer_ + i;
  if (part.record.kernel.index == buffer) return kKernel;
  ZQM_ASSERT_TEXT(part.record.text.index == buffer, "-1 != (int) bufIndex");
  return kText;
}

void ProgramLinker::add_procedures(const ProcedureTable& procedures) {
  for (u32 i = 0; i < procedures.count(); ++i) {
    const MemoryView content = procedures.subview(procedures[i].offset, procedures[i].size);
    procedures_.append({content_, content.size()});
    add_procedure_content(content);
    content_ += content.size();
  }
}

// Copies a procedure's content and adjusts the operation numbers in it.
void ProgramLinker::add_procedure_content(const MemoryView& content) {
  copy(content, record_.procedures, content_);
  const auto head = content.read<ProcedureContent>();
  if (head.type != ProcedureContent::kOperation) return;
  for (u64 i = 0, at = head.event_mask; i < head.event_masks; ++i, at += sizeof(EventMask)) {
    const u64 size = content.subview(at, sizeof(EventMask)).size();
    if (!size) return;
    auto mask = content.read<EventMask>(at);
    for (u32 k = 0; k < std::min(mask.count, EventMask::kMaxActions); ++k) {
      ZQM_ASSERT_TEXT(mask.actions[k].type == EventMask::kStartOperationActionType,
                      "pEntry[j].ops[l].actionType == eCVrbProgramActionType_start_operation");
      mask.actions[k].operation += first_operation_;
    }
    std::memcpy(reinterpret_cast<void*>(record_.procedures.address + content_ + at), &mask, size);
  }
}

void require_sections(const ProgramLoadCommand& record) {
  ZQM_ASSERT_TEXT(is_used(record.generic), "prog[i]->genericSection.valid");
  ZQM_ASSERT_TEXT(is_used(record.kernel), "prog[i]->kernelSection.valid");
  ZQM_ASSERT_TEXT(is_used(record.text), "prog[i]->textSection.valid");
  ZQM_ASSERT_TEXT(is_used(record.operations), "prog[i]->operationSection.valid");
  ZQM_ASSERT_TEXT(is_used(record.procedures), "prog[i]->procedureSection.valid");
  ZQM_ASSERT_TEXT(is_used(record.descriptors), "prog[i]->textPropSection.valid");
}
}  // namespace

u64 linked_program_size(std::span<const ProgramPart> parts) {
  constexpr u64 kSize = 1 << kSectionAlignment;
  return kSize + sum(parts, [](const ProgramPart& part) {
           const ProgramSections& sections = part.sections;
           u64 total = 0;
           for (const u64 size :
                {sections.generic.size(), part.kernel.size(), sections.text.size(),
                 sections.operations.size(), sections.procedures.size(), sections.descriptors.size()})
             total += round_up(size, kSize);
           return total;
         });
}

ProgramLoadCommand& link(std::span<const ProgramPart> parts, ScratchAllocator memory) {
  ZQM_ASSERT_TEXT(parts.size() >= 2, "nbrOfProg >=2");
  for (const ProgramPart& part : parts) require_sections(part.sections.record);
  return ProgramLinker(parts, memory).link();
}
