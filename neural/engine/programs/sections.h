// Reads a program's record and its sections entry by entry. Data behind a section's end is read as 0.
#pragma once
#include <cstddef>

#include "common/memory_view.h"
#include "neural/protocol/program.h"

template <typename HeadType, typename Entry>
struct SectionTable : MemoryView {
  using Head = HeadType;
  constexpr SectionTable() = default;
  SectionTable(const MemoryView& section) : MemoryView(section) {}

  u32 count() const { return read<u32>(offsetof(Head, count)); }
  Entry operator[](u64 index) const { return read<Entry>(sizeof(Head) + index * sizeof(Entry)); }
  static constexpr u64 size_for(u32 count) { return sizeof(Head) + u64{count} * sizeof(Entry); }
};

using BufferTable = SectionTable<GenericSection, ProgramBuffer>;
using OperationTable = SectionTable<OperationSection, Operation>;
using ProcedureTable = SectionTable<ProcedureSection, Procedure>;
using KernelPropertyTable = SectionTable<KernelPropertySection, KernelProperty>;
using DescriptorTable = SectionTable<TaskDescriptorSection, TaskDescriptorProperty>;

struct ProgramSections {
  ProgramLoadCommand record{};  // the sections' addresses and buffer indices
  BufferTable generic;
  OperationTable operations;
  ProcedureTable procedures;
  KernelPropertyTable kernel_properties;
  DescriptorTable descriptors;
  MemoryView text;
};

inline bool is_used(const ProgramBuffer& buffer) { return buffer.valid & 1; }
inline bool is_present(const ProgramBuffer& section) { return is_used(section) && section.address; }
