// Counts programs, calls and aborts by their results. If the host enables it, also prints the records that the host
// sends.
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
  void reportAbort(eProcedureAbortType type, u32 count);  // a count of 0 counts as one abort
  u32 count(eProgramProcedureEventType type) const { return procedure_events_[type]; }
  u32 count(eProcedureAbortType type) const { return aborts_[type]; }

  // `value` selects an output: even values switch it on, the following odd value switches it off.
  void print(u32 value);
  void printCommandInfo(u32 command, const void* record) const;
  void printInfo(const ProgramLoadCommand& program) const;  // called when the program is unloaded
  void printProgramSection(const ProgramLoadCommand& load) const;
  void printTD(const ProgramLoadCommand& load) const;

 private:
  void PrintBufDesc(const ProgramBuffer& descriptor, const char* name) const;
  void check_sections(const ProgramLoadCommand& load) const;
  // This function and the next one return false if the section is invalid.
  bool print_buffers(const BufferTable& buffers) const;
  static bool PrintOperation(const OperationTable& operations);

  u32 procedure_events_[eProgramProcedureEvent_max] = {};
  u32 aborts_[eProcedureAbort_max] = {};
  bool saves_sections_ = false, prints_commands_ = false, prints_on_unload_ = false;
  bool prints_descriptors_[2] = {};
};
