// A program that the host has loaded. Its description is copied when the program is set, since the host may change it
// at any time. The task descriptors and their table stay in the host's memory, from where the engine fetches them.
// SetProgram() writes to each descriptor which events its task reports and whether it is the last one. If the host has
// declared the descriptors read-only, SetProgram() does not write these fields, and only checks them if the host has
// requested that.
#pragma once
// needs: neural/engine/programs/program_mapping.cpp neural/engine/programs/program_queries.cpp neural/engine/programs/program_descriptors.cpp
#include <memory>
#include <optional>

#include "neural/engine/programs/section_copy.h"
#include "neural/engine/programs/sections.h"
#include "neural/framework/memory/host_memory.h"
#include "neural/framework/objects/object.h"

class CQtxProgram : public CObject {
 public:
  static constexpr u32 kUnknownValue = ~0u;

  CQtxProgram(const char* name, CObject* parent);
  ~CQtxProgram() override;

  // These settings apply to programs that are set afterwards. enableFullEvent() makes every task of a network report
  // its debug events; otherwise, only the network's first and last task do.
  void enableFullEvent(bool on) { fullEvent = on; }
  void enableTDReadOnly(bool on, bool is_checked) {
    is_read_only_ = on;
    checks_read_only_ = is_checked;
  }

  // Returns false if the program is refused, and logs why. UnSetProgram() must be called in either case.
  bool SetProgram(const ProgramLoadCommand& record, bool checkTaskIds);
  void UnSetProgram();

  const ProgramSections& sections() const { return sections_; }
  u32 procedure_count() const { return procNbr; }
  u32 operation_count() const { return operationNbr; }
  u32 operation_of(u32 procedure) const { return procInfo[procedure]; }
  Operation operation(u32 index) const {
    return operationNbr == 1 ? only_operation_ : sections_.operations[index];
  }
  // Position of an operation's first task descriptor in the text section, as SetProgram() has found it: the host can
  // change the descriptors' table later. If `size` is kUnknownValue, the operation has no valid first descriptor.
  struct FirstDescriptor {
    u32 offset, size;
  };
  const FirstDescriptor& first_descriptor(u32 operation) const { return first_descriptors_[operation]; }
  // Returns how many debug events the program's networks report; kUnknownValue while the program is not set.
  u32 getTotalDbgEvent() const { return totDbgEvent; }

  // For invalid numbers, these functions log an error and return nothing or kUnknownValue.
  u32 getProcedureCallType(u32 procedure) const;
  u32 getNbrOfTd(u32 procedure) const;
  u32 getNbrOfAction(u32 procedure) const;
  MemoryView getActionProperty(u32 procedure, u32 action) const;
  // Returns the host's record. If the program has only one operation, the record's range of task descriptors may be
  // wrong; operation() corrects it.
  std::optional<Operation> getOp(u32 operation) const;
  u32 getOpType(u32 operation) const;
  MemoryView getSoftOpTaskDesc(u32 operation, u32 task) const;
  u32 getOpTaskType(u32 operation, u32 task) const;
  u32 getTDSize(u32 descriptor) const;

 private:
  void MapProgram();  // sections that cannot be mapped or copied count as empty
  void UnMapProgram();
  bool is_mapped(const HostMemory& memory, const ProgramBuffer& section, const char* name) const;
  template <typename Table>
  Table copy_table(const ProgramBuffer& section, const char* name, SectionCopy& copy) const;
  bool parseOperation();
  void record_first_descriptors();
  bool parseProc();
  MemoryView content_of(u32 procedure) const;
  std::optional<TaskDescriptorProperty> property_of_software_task(u32 descriptor) const;

  // Functions that read the headers of the task descriptors.
  struct Task;
  template <typename Handle>
  bool for_each_task(const Operation& operation, Handle handle) const;
  bool are_operations_disjoint() const;
  bool updateTdProp(bool checkTaskIds);
  bool updateTdPropOneOperation(const Operation& operation, bool checkTaskIds);
  void repair_descriptor_link(Task& task) const;
  bool updateReadOnlyTdPropOneOperation(const Operation& operation, bool checkTaskIds);

  ProgramSections sections_;
  SectionCopy generic_, operations_, procedures_;
  std::optional<HostMemory> text_, descriptors_, kernel_properties_;

  u32 procNbr = 0, operationNbr = 0;
  u32 procInfo[ProcedureSection::kMaxProcedures] = {};  // number of each procedure's operation
  // Used if the program has only one operation: a copy of the host's record, in which the range of task descriptors is
  // extended to all that the program has.
  Operation only_operation_{};
  FirstDescriptor first_descriptors_[OperationSection::kMaxOperations] = {};
  u32 totDbgEvent = kUnknownValue;
  bool fullEvent = false, is_read_only_ = false, checks_read_only_ = false;
};
