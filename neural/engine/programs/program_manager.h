// The programs that the host has loaded, their processes, and the calls of their procedures. A process is a program with
// room for eight calls at once: each has a copy of the first task descriptor of every operation, in memory that the host
// has lent us for it.
#pragma once
#include "neural/engine/hardware/engine_client.h"
#include "neural/engine/hardware/y59_execution_loop.h"
#include "neural/engine/programs/program.h"
#include "neural/engine/reports/program_info.h"
#include "neural/engine/reports/rpc_client.h"
#include "neural/framework/memory/heap.h"
#include "neural/framework/objects/fifo.h"
#include "neural/framework/platform/platform_environment.h"
#include "neural/framework/tasks/work_task.h"

class CQtxProgramManager : public CObject, CWorkTask {
 public:
  static inline CQtxProgramManager* mInstance = nullptr;
  static constexpr u32 kPrograms = 64, kProcesses = 128, kCallsPerProcess = 8;

  explicit CQtxProgramManager(CPlatformEnvironment& environment);
  ~CQtxProgramManager() override;
  void loadProgram();  // asks its own task, which has nothing to do for it yet

  // Numbers that nobody has are refused, and the log says why.
  u32 AddProgram(const ProgramLoad& record);  // its number, or kNoId
  bool DeleteProgram(u32 program);            // false: it still has processes
  u32 CreateProcess(u32 program);
  bool TerminateProcess(u32 program, u32 process);  // waits for its calls, which are aborted
  u32 getProcedureCallType(u32 program, u32 procedure) const;
  // For as many debug events as a call may have, if none are named; 0: it cannot be told.
  u32 statsBufferSizeGet(u32 program, u32 events = kNoId) const;
  void propertyWrite(u32 property, u32 value);
  u32 program_count() const { return static_cast<u32>(program_ids_.taken()); }
  u32 process_count() const { return static_cast<u32>(process_ids_.taken()); }

  // False: it cannot be run, which is told like a failure.
  bool RunProc(const ProcedureCall& call, bool tells_start = true, bool tells_end = true);  // to the host
  bool RunProc2(const ProcedureCall& call, _sEngineRequest::CallEnded callback, void* context,
                void* argument);
  // Whether the process can have so many more calls, or can within so many microseconds. It may not be terminated meanwhile.
  bool wait_for_room(u32 program, u32 process, u32 calls, u32 microseconds) const;

  // The base addresses of an operation that does not run on the engine, from the buffers of its request.
  void updateReqBarTable(u32 program, u32 operation, const _sEngineRequest& request, u32* table,
                         u32 count) const;

 private:
  struct ProgramEntry {
    CQtxProgram program{"prog", nullptr};
    bool is_used = false;
    u32 processes = 0;
  };
  struct FromHeap {  // null if there is no memory for one more
    static void* operator new(std::size_t size) noexcept { return _zqmMalloc(size); }
    static void operator delete(void* object) { _zqmFree(object); }
  };
  struct SavedCall : FromHeap {
    explicit SavedCall(const ProcedureCall& call) : record(call) {}
    const ProcedureCall record;
  };
  struct Process : FromHeap {
    Process(u32 program, CSharedMemory& host, u32 operations, u32 descriptor_room);
    u64 descriptor(u32 request, u32 operation) const;  // its address
    void copy_descriptors(const CQtxProgram& from) const;

    const u32 program, operation_count, descriptor_room;
    const LentMemory descriptors;
    bool is_terminating = false;
    u32 free_calls = (1 << kCallsPerProcess) - 1;  // a bit for each
    _sEngineRequest requests[kCallsPerProcess];
    std::optional<HostMemory> statistics[kCallsPerProcess];    // of each call that wants them
    std::unique_ptr<const SavedCall> saved[kCallsPerProcess];  // for the host's files, if they are written
  };

  void msgHandler(_sMessage& message, u64 size) override;
  const ProgramEntry* GetProgInfo(u32 program) const;
  Process* GetProcInfo(u32 process, u32 program) const;
  bool set_program(CQtxProgram& program, const ProgramLoad& record) const;
  u32 take_process(u32 program);
  void return_process(u32 process, u32 program);

  // Calls.
  _sEngineRequest* RunProcInternal(const ProcedureCall& call);  // null: it is refused
  bool is_right(const CQtxProgram& program, const ProcedureCall& call) const;
  bool fill(_sEngineRequest& request, const Process& process, const CQtxProgram& program,
            const ProcedureCall& call) const;
  bool fill_buffers(_sEngineRequest& request, const CQtxProgram& program, const Operation& operation,
                    std::span<const ProgramBuffer> buffers) const;
  bool fill_bars(u32* bars, const CQtxProgram& program, const Operation& operation,
                 std::span<const SoftwareBuffer> buffers) const;
  void clear_outputs(const ProcedureCall& call) const;
  bool add_statistics(_sEngineRequest& request, const ProcedureCall& call);
  bool submit(_sEngineRequest& request);
  void take_event(_sEngineRequest& request, eEngineRequestCallBackEvent event, void* extra);
  void tell(const _sEngineRequest& request, eEngineRequestCallBackEvent event);
  void tell_reset(_sEngineRequest* const* running);
  void save(const _sEngineRequest& request) const;
  void end_call(const _sEngineRequest& request);
  static void QtxCallBack(_sEngineRequest& request, eEngineRequestCallBackEvent event, void* extra);

  CSharedMemory& host_;
  CQtxProgramInfo information_;
  CQtxEngineExeLoopY59 engine_;
  CQtxEngineClient client_;
  CRPCClient events_;

  // For all that follows. The engine answers while it is locked itself: nobody calls it with this one taken.
  const Pooled<CResourcePool> mutex;
  ProgramEntry programs_[kPrograms];
  std::unique_ptr<Process> processes_[kProcesses];
  CIndexPool program_ids_{kPrograms}, process_ids_{kProcesses};

  // What the host has set.
  bool verifyOnLoad = true, checkTaskIds = true;
  u32 dbgEventCfg = 0;                                   // which listing of its debug events a call ends with
  u32 auxValue = kNoId;                                  // others: outputs are cleared before each call
  bool saves_calls_ = false, saves_statistics_ = false;  // as files of the host
  bool is_read_only_ = false, checks_read_only_ = false;
  bool bypasses_graph_engine_ = true;
};
