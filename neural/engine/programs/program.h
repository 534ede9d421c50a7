// A program that the host has loaded. What describes it is copied when it is set, since the host may write there at any
// time. Its task descriptors stay in the host's memory, where the engine fetches them, and so does the long table of them;
// we decide there which events they tell of and where their chains end, or only look whether they are as they should be.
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
  static constexpr u32 kUnknown = ~0u;

  CQtxProgram(const char* name, CObject* parent);
  ~CQtxProgram() override;

  // For programs that are set afterwards.
  void enableFullEvent(bool on) { fullEvent = on; }  // every task tells of its debug events, not only two
  void enableTDReadOnly(bool on, bool is_checked) {
    is_read_only_ = on;
    checks_read_only_ = is_checked;
  }

  // False: it is refused, and the log says why. It must be unset then as well.
  bool SetProgram(const ProgramLoad& record, bool checkTaskIds);
  void UnSetProgram();

  const ProgramSections& sections() const { return sections_; }
  u32 procedure_count() const { return procNbr; }
  u32 operation_count() const { return operationNbr; }
  u32 operation_of(u32 procedure) const { return procInfo[procedure]; }
  Operation operation(u32 index) const {
    return operationNbr == 1 ? only_operation_ : sections_.operations[index];
  }
  // Where an operation's first task descriptor lies in the text, as it was when the program was set. Size kUnknown: there
  // is none.
  struct FirstDescriptor {
    u32 offset, size;
  };
  const FirstDescriptor& first_descriptor(u32 operation) const { return first_descriptors_[operation]; }
  // That its networks tell of; kUnknown while it is not set.
  u32 getTotalDbgEvent() const { return totDbgEvent; }

  // Wrong numbers are told to the log, and give nothing or kUnknown.
  u32 getProcedureCallType(u32 procedure) const;
  u32 getNbrOfTd(u32 procedure) const;
  u32 getNbrOfAction(u32 procedure) const;
  MemoryView getActionProperty(u32 procedure, u32 action) const;
  std::optional<Operation> getOp(u32 operation) const;  // as the host has written it
  u32 getOpType(u32 operation) const;
  MemoryView getSoftOpTaskDesc(u32 operation, u32 task) const;
  u32 getOpTaskType(u32 operation, u32 task) const;
  u32 getTDSize(u32 descriptor) const;

 private:
  void MapProgram();  // what cannot be mapped, or finds no room in our own memory, counts as empty
  void UnMapProgram();
  bool is_mapped(const HostMemory& memory, const ProgramBuffer& section, const char* name) const;
  template <typename Table>
  Table copy_table(const ProgramBuffer& section, const char* name, SectionCopy& copy) const;
  bool parseOperation();
  void note_first_descriptors();
  bool parseProc();
  MemoryView content_of(u32 procedure) const;
  std::optional<DescriptorProperty> software_property(u32 descriptor) const;

  // Headers of task descriptors.
  struct Task;
  template <typename Handle>
  bool for_tasks(const Operation& operation, Handle handle) const;
  bool have_own_tasks() const;
  bool updateTdProp(bool checkTaskIds);
  bool updateTdPropOneOperation(const Operation& operation, bool checkTaskIds);
  void complete_chain(Task& task) const;
  bool updateReadOnlyTdPropOneOperation(const Operation& operation, bool checkTaskIds);

  ProgramSections sections_;
  SectionCopy generic_, operations_, procedures_;
  std::optional<HostMemory> text_, descriptors_, kernel_properties_;

  u32 procNbr = 0, operationNbr = 0;
  u32 procInfo[ProcedureSection::kMost] = {};  // their operations
  Operation only_operation_{};                 // has all descriptors, whatever the host has written
  FirstDescriptor first_descriptors_[OperationSection::kMost] = {};
  u32 totDbgEvent = kUnknown;
  bool fullEvent = false, is_read_only_ = false, checks_read_only_ = false;
};
