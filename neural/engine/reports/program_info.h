// Counts what becomes of programs, their calls and aborts, and shows the records that the host sends, if it asks for that.
#pragma once
#include "common/types.h"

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

class CQtxProgramInfo {
 public:
  static inline CQtxProgramInfo* instance = nullptr;

  CQtxProgramInfo();
  ~CQtxProgramInfo() { instance = nullptr; }
  CQtxProgramInfo(const CQtxProgramInfo&) = delete;

  void reportProcedure(eProgramProcedureEventType type);
  void reportAbort(eProcedureAbortType type, u32 count);  // 0 counts as one

 private:
  u32 procedure_events_[eProgramProcedureEvent_max] = {};
  u32 aborts_[eProcedureAbort_max] = {};
};
