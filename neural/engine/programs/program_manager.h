// The programs that the host has loaded, their processes, and the calls of their procedures.
#pragma once
#include "neural/engine/hardware/engine_client.h"
#include "neural/engine/hardware/y59_execution_loop.h"
#include "neural/engine/programs/program.h"
#include "neural/engine/reports/program_info.h"
#include "neural/engine/reports/rpc_client.h"
#include "neural/framework/objects/fifo.h"
#include "neural/framework/platform/platform_environment.h"

class CQtxProgramManager : public CObject {
 public:
  static inline CQtxProgramManager* mInstance = nullptr;
  static constexpr u32 kPrograms = 64, kProcesses = 128, kCallsPerProcess = 8;

  explicit CQtxProgramManager(CPlatformEnvironment& environment);

  u32 AddProgram(const ProgramLoad& record);  // its number, or kNoId
  bool DeleteProgram(u32 program);            // false: it still has processes
  u32 CreateProcess(u32 program);
  bool TerminateProcess(u32 program, u32 process);
  void propertyWrite(u32 property, u32 value);
  u32 program_count() const { return static_cast<u32>(program_ids_.taken()); }
  u32 process_count() const { return static_cast<u32>(process_ids_.taken()); }

  // False: it cannot be run, which is told like a failure.
  bool RunProc(const ProcedureCall& call, bool tells_start = true, bool tells_end = true);  // to the host
  bool RunProc2(const ProcedureCall& call, _sEngineRequest::CallEnded callback, void* context,
                void* argument);

 private:
  struct Process {
    Process(u32 program, CSharedMemory& host, u64 size);
    const u32 program;
    const LentMemory descriptors;  // the first one of every operation, for each request
    _sEngineRequest requests[kCallsPerProcess];
    std::optional<HostMemory> statistics[kCallsPerProcess];  // of each call that wants them
    u32 free_calls = (1 << kCallsPerProcess) - 1;            // a bit for each
  };

  Process* find_process(u32 program, u32 process) const;
  _sEngineRequest* build(const ProcedureCall& call);
  bool add_statistics(_sEngineRequest& request, const ProcedureCall& call);
  void tell_end(const _sEngineRequest& request, eEngineRequestCallBackEvent event);
  void end_call(const _sEngineRequest& request);
  static void QtxCallBack(_sEngineRequest& request, eEngineRequestCallBackEvent event, void* extra);

  // For all that follows. The engine answers while it is locked itself: nobody calls it with this one taken.
  const Pooled<CResourcePool> mutex;
  CSharedMemory& host_;
  CQtxProgramInfo information_;
  CQtxEngineExeLoopY59 engine_;
  CQtxEngineClient client_;
  CRPCClient events_;
  Program* programs_[kPrograms] = {};
  Process* processes_[kProcesses] = {};
  u32 dbgEventCfg = 0;  // which listing of its debug events a call ends with
  CIndexPool program_ids_{kPrograms};
  CIndexPool process_ids_{kProcesses};
};
