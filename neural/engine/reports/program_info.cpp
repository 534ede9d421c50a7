#include "neural/engine/reports/program_info.h"

#include <algorithm>

#include "neural/framework/objects/logger.h"

CQtxProgramInfo::CQtxProgramInfo() {
  ZQM_ASSERT_TEXT(!instance, "!instance");
  instance = this;
}

void CQtxProgramInfo::reportProcedure(eProgramProcedureEventType type) {
  ZQM_ASSERT(type < eProgramProcedureEvent_max);
  ++procedure_events_[type];
}

void CQtxProgramInfo::reportAbort(eProcedureAbortType type, u32 count) {
  ZQM_ASSERT(type < eProcedureAbort_max);
  aborts_[type] += std::max(count, 1u);
}
