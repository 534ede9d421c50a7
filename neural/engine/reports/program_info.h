// Counts what becomes of programs, their calls and aborts, and shows the records that the host sends, if it asks for that.
#pragma once
#include "neural/engine/programs/sections.h"
#include "neural/framework/objects/object.h"

enum eProgramProcedureEventType : u32 {
  kProgramAdded,
  kProgramDeleted,
  kProcessCreated,
  kProcessTerminated,
  kRequestBuilt,
  kCallHasFailed,
  kCallCompleted,
  eProgramProcedureEvent_max
};
enum eProcedureAbortType : u32 { eProcedureAbort_soft, eProcedureAbort_hard, eProcedureAbort_max };

class CQtxProgramInfo : public CDebugBase {
 public:
  static inline CQtxProgramInfo* instance = nullptr;

  CQtxProgramInfo();
  ~CQtxProgramInfo() override { instance = nullptr; }

  void reportProcedure(eProgramProcedureEventType type);
  void reportAbort(eProcedureAbortType type, u32 count);  // 0 counts as one
  u32 count(eProgramProcedureEventType type) const { return procedure_events_[type]; }
  u32 count(eProcedureAbortType type) const { return aborts_[type]; }

  void print(u32 value);  // even values switch something on, the next one off
  void printCommandInfo(u32 command, const void* record) const;
  void printInfo(const ProgramLoad& program) const;  // when it is unloaded
  void printProgramSection(const ProgramLoad& load) const;
  void printTD(const ProgramLoad& load) const;

 private:
  void PrintBufDesc(const ProgramBuffer& descriptor, const char* name) const;
  void check_sections(const ProgramLoad& load) const;
  bool print_buffers(const BufferTable& buffers) const;  // these two are false if something is wrong
  static bool PrintOperation(const OperationTable& operations);

  u32 procedure_events_[eProgramProcedureEvent_max] = {};
  u32 aborts_[eProcedureAbort_max] = {};
  bool saves_sections_ = false, prints_commands_ = false, prints_on_unload_ = false;
  bool prints_descriptors_[2] = {};
};
