// Maps and copies a program's sections.
#include <algorithm>

#include "neural/engine/programs/checks/refusal.h"
#include "neural/engine/programs/program.h"

namespace {
template <typename Table>
u64 used_size(const Table& table) {
  return Table::size_for(table.count());
}
// Returns the end of the last procedure's content.
u64 used_size(const ProcedureTable& procedures) {
  u64 end = ProcedureTable::size_for(procedures.count());
  for (u32 i = 0; i < std::min(procedures.count(), ProcedureSection::kMaxProcedures); ++i) {
    const auto [offset, size] = procedures[i];
    end = std::max(end, offset + size);
  }
  return end;
}

// A count of 0 means one operation.
u64 used_size(const OperationTable& operations) {
  return OperationTable::size_for(std::max(operations.count(), 1u));
}
}  // namespace

bool CQtxProgram::is_mapped(const HostMemory& memory, const ProgramBuffer& section, const char* name) const {
  if (!memory)
    ZQM_ERROR(*this, "Map %s failed (addr:0x%llx, size:0x%llx)\n", name, as_long_long(section.address),
              as_long_long(section.size));
  return static_cast<bool>(memory);
}

template <typename Table>
Table CQtxProgram::copy_table(const ProgramBuffer& section, const char* name, SectionCopy& copy) const {
  if (!section.address || !section.size) return {};
  const HostMemory memory(section.address, section.size);
  if (!is_mapped(memory, section, name)) return {};
  const MemoryView ours = copy.copy_from(memory, used_size(Table(memory)));
  if (!ours) ZQM_ERROR(*this, "no memory for %s", name);
  return ours;
}

void CQtxProgram::MapProgram() {
  const ProgramLoadCommand& record = sections_.record;
  const auto map = [this](const ProgramBuffer& section, const char* name, std::optional<HostMemory>& memory) {
    memory.emplace(section.address, section.size);
    is_mapped(*memory, section, name);
    return MemoryView(*memory);
  };
  sections_.generic = copy_table<BufferTable>(record.generic, "genericSection", generic_);
  sections_.text = map(record.text, "textSection", text_);
  sections_.descriptors = map(record.descriptors, "textPropSection", descriptors_);
  sections_.operations = copy_table<OperationTable>(record.operations, "operationSection", operations_);
  if (sections_.operations && !sections_.operations.count()) operations_.write(OperationSection{1});
  sections_.procedures = copy_table<ProcedureTable>(record.procedures, "procedureSection", procedures_);
  if (record.kernel_properties.address && record.kernel_properties.size)
    sections_.kernel_properties = map(record.kernel_properties, "kernelPropSection", kernel_properties_);
}

void CQtxProgram::UnMapProgram() {
  for (SectionCopy* copy : {&generic_, &operations_, &procedures_}) copy->release();
  for (auto* const memory : {&text_, &descriptors_, &kernel_properties_}) memory->reset();
  sections_ = {};
}
