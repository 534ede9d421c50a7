#include "neural/engine/programs/program.h"

#include "neural/engine/programs/checks/refusal.h"
#include "neural/engine/programs/program_trace.h"
#include "neural/framework/reports/trace_buffer.h"

CQtxProgram::CQtxProgram(const char* name, CObject* parent) : CObject(name, parent) {
  trace(ProgramTraceEvent::kProgramCreated);
}
CQtxProgram::~CQtxProgram() { trace(ProgramTraceEvent::kProgramDestroyed); }

bool CQtxProgram::SetProgram(const ProgramLoadCommand& record, bool checkTaskIds) {
  sections_.record = record;
  if (!record.generic.size || !record.text.size || !record.descriptors.size)
    return REFUSED("pbuf->size != 0");
  if (is_present(record.kernel) && record.kernel.size &&
      !is_host_memory(record.kernel.address, record.kernel.size))
    return REFUSED("kernelSection is not the host's");
  MapProgram();
  if (!parseOperation() || !are_operations_disjoint() || !updateTdProp(checkTaskIds) || !parseProc())
    return false;
  record_first_descriptors();
  const HostMemory operations(record.operations.address, sizeof(OperationSection));
  if (!operations.read<OperationSection>().count) operations.write(OperationSection{1});
  return true;
}

void CQtxProgram::UnSetProgram() {
  UnMapProgram();
  totDbgEvent = kUnknownValue;
}

bool CQtxProgram::parseOperation() {
  const OperationTable& operations = sections_.operations;
  const u32 count = operations.count();
  if (count > OperationSection::kMaxOperations) return REFUSED("pOperation->tot <= maxOperationPerProgram");
  if (!is_present(sections_.record.operations) || !count ||
      operations.size() < OperationTable::size_for(count))
    return REFUSED("Operation section (%lu) is smaller than actual", operations.size());
  operationNbr = count;
  if (count > 1) {
    NEURAL_TRACE(*this, "Received an program whose has more than 1 operation : %d", count);
    return true;
  }
  const u32 last = sections_.descriptors.count() - 1;
  only_operation_ = operations[0];
  only_operation_.first_descriptor = 0;
  only_operation_.last_descriptor = static_cast<u16>(last);
  return only_operation_.last_descriptor == last || REFUSED("end < pbuf->tot && end >= start");
}

void CQtxProgram::record_first_descriptors() {
  const DescriptorTable& descriptors = sections_.descriptors;
  for (u32 i = 0; i < operationNbr; ++i) {
    const u32 first = operation(i).first_descriptor;
    const TaskDescriptorProperty property = descriptors[first];
    first_descriptors_[i] = {property.offset, first < descriptors.count() ? property.size : kUnknownValue};
  }
}

// Procedures that are neither an operation nor a list of actions are only refused when they are called.
bool CQtxProgram::parseProc() {
  const ProcedureTable& procedures = sections_.procedures;
  if (!is_present(sections_.record.procedures) || procedures.size() < sizeof(ProcedureSection))
    return REFUSED("prog->procedureSection.size >= sizeof(sCVrbCmdProgramProcedureSectionListHeader)");
  const u32 count = procedures.count();
  if (count > ProcedureSection::kMaxProcedures) return REFUSED("pProc->tot <= maxProcPerProgram");
  if (procedures.size() < ProcedureTable::size_for(count))
    return REFUSED("Procedure section (%lu) is smaller than actual", procedures.size());
  for (u32 i = 0; i < count; ++i) {
    const MemoryView content = content_of(i);
    const auto head = content.read<ProcedureContent>();
    procInfo[i] = 0;
    if (head.type == ProcedureContent::kOperation) {
      if (head.event_masks != 1) return REFUSED("pProcItem->nbrOfEventMask == 1");
      if (operationNbr > 1) procInfo[i] = content.read<EventMask>(head.event_mask).actions[0].operation;
    }
    if (procInfo[i] >= operationNbr) return REFUSED("procInfo[i].operationIndex < operationNbr");
  }
  procNbr = count;
  return true;
}
