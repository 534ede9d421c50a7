// Queries about a program's content.
#include "neural/engine/programs/checks/refusal.h"
#include "neural/engine/programs/program.h"
#include "neural/framework/reports/trace_buffer.h"

MemoryView CQtxProgram::content_of(u32 procedure) const {
  const auto [offset, size] = sections_.procedures[procedure];
  return sections_.procedures.subview(offset, size);
}

u32 CQtxProgram::getProcedureCallType(u32 procedure) const {
  const u32 count = sections_.procedures.count();
  if (procedure >= count) {
    ZQM_LOG("ERR: ", "getProcedureCallType(): invalid procedureId=%d, tot=%d\n", procedure, count);
    return kUnknownValue;
  }
  const u32 type = content_of(procedure).read<ProcedureContent>().type;
  if (type != ProcedureContent::kOperation && type != ProcedureContent::kActions) {
    ZQM_LOG("ERR: ", "getProcedureCallType(): invalid procedureType=%d\n", type);
    return kUnknownValue;
  }
  NEURAL_TRACE(*this, "procedureType=%d, addr=0x%llx", type,
               as_long_long(sections_.record.procedures.address));
  return type;
}

u32 CQtxProgram::getNbrOfTd(u32 procedure) const {
  if (procedure >= procNbr) {
    ZQM_LOG("ERR: ", "procedureId < procNbr");
    return kUnknownValue;
  }
  const Operation all = operation(procInfo[procedure]);
  return u32{all.last_descriptor} - all.first_descriptor + 1;
}

u32 CQtxProgram::getNbrOfAction(u32 procedure) const {
  return getProcedureCallType(procedure) == ProcedureContent::kActions
             ? content_of(procedure).read<u32>(kActionCountOffset)
             : 0;
}

MemoryView CQtxProgram::getActionProperty(u32 procedure, u32 action) const {
  if (getProcedureCallType(procedure) != ProcedureContent::kActions) {
    ZQM_LOG("ERR: ", "eCVrbCmdProgramProcedureContentType_2 == pProcHdr->type");
    return {};
  }
  const u32 count = getNbrOfAction(procedure);
  if (action >= count) {
    ZQM_LOG("ERR: ", "getActionProperty(): invalid actionId=%d, tot=%d\n", action, count);
    return {};
  }
  const MemoryView content = content_of(procedure);
  const auto entry =
      content.read<ProcedureActionEntry>(kActionTableOffset + u64{action} * sizeof(ProcedureActionEntry));
  return content.subview(entry.property, content.size());
}

std::optional<Operation> CQtxProgram::getOp(u32 operation) const {
  const u32 count = sections_.operations.count();
  if (operation >= count) {
    ZQM_LOG("ERR: ", "getOpType(): invalid opId=%d, tot=%d\n", operation, count);
    return {};
  }
  const Operation found = sections_.operations[operation];
  if (found.type > Operation::kMaxType) {
    ZQM_LOG("ERR: ", "getOpType(): invalid opType=%d, max=%d\n", found.type, Operation::kMaxType + 1);
    return {};
  }
  return found;
}

u32 CQtxProgram::getOpType(u32 operation) const {
  const auto found = getOp(operation);
  return found ? found->type : kUnknownValue;
}

// Returns the properties of a task that the firmware executes itself, without the engine. Returns nothing if they are
// invalid: the task number in the properties must be equal to `descriptor`, the descriptor's index in the program.
std::optional<TaskDescriptorProperty> CQtxProgram::property_of_software_task(u32 descriptor) const {
  if (descriptor >= sections_.descriptors.count()) {
    ZQM_LOG("ERR: ", "tdIndex < pTdProp->tot");
    return {};
  }
  const TaskDescriptorProperty property = sections_.descriptors[descriptor];
  if (property.task != descriptor) {
    ZQM_LOG("ERR: ", "getSoftOpTaskDesc(): taskId is %d, tdAddr is %d\n", property.task, descriptor);
    return {};
  }
  return property;
}

MemoryView CQtxProgram::getSoftOpTaskDesc(u32 operation, u32 task) const {
  const u32 count = sections_.operations.count();
  if (operation >= count) {
    ZQM_LOG("ERR: ", "getSoftOpTaskDesc(): invalid opId=%d, tot=%d\n", operation, count);
    return {};
  }
  const auto property = property_of_software_task(sections_.operations[operation].first_descriptor + task);
  if (!property) return {};
  const MemoryView descriptor = sections_.text.subview(property->offset, property->size);
  if (descriptor.size() == property->size) return descriptor;
  ZQM_LOG("ERR: ", "prog->textSection.size >= tdOffset + tdSize");
  return {};
}

u32 CQtxProgram::getOpTaskType(u32 operation, u32 task) const {
  const MemoryView descriptor = getSoftOpTaskDesc(operation, task);
  return descriptor ? descriptor.read<u32>(sizeof(u32)) : kUnknownValue;
}

u32 CQtxProgram::getTDSize(u32 descriptor) const {
  const auto property = property_of_software_task(descriptor);
  return property ? property->size : kUnknownValue;
}
