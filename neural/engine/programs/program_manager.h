// Manages the programs that the host has loaded, their processes, and the calls of their procedures. Each process can
// run eight calls at once. Each of these calls has its own copies of the first task descriptors of all operations, in
// memory that the host lends.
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
  static constexpr u32 kMaxPrograms = 64, kMaxProcesses = 128, kMaxCallsPerProcess = 8;

  explicit CQtxProgramManager(CPlatformEnvironment& environment);
  ~CQtxProgramManager() override;
  void loadProgram();  // sends a message to the manager's task, which does nothing with it yet

  // Unknown program and process numbers are refused and logged.
  u32 AddProgram(const ProgramLoadCommand& record);  // returns the program's number, or kNoId
  bool DeleteProgram(u32 program);                   // false: the program still has processes
  u32 CreateProcess(u32 program);
  bool TerminateProcess(u32 program, u32 process);  // aborts the process's calls and waits for their end
  u32 getProcedureCallType(u32 program, u32 procedure) const;
  // Returns the size in bytes of a statistics buffer for `events` debug events, or 0 if an argument is invalid. By
  // default, `events` is the largest number that a call of this program can cause.
  u32 statsBufferSizeGet(u32 program, u32 events = kNoId) const;
  void propertyWrite(u32 property, u32 value);
  u32 program_count() const { return static_cast<u32>(program_ids_.used_count()); }
  u32 process_count() const { return static_cast<u32>(process_ids_.used_count()); }

  // Return false if the call cannot be run; the host or the callback is then notified that the call has failed.
  // `notifies_start` and `notifies_end` select whether the host is notified when the call starts and ends.
  bool RunProc(const ProcedureCall& call, bool notifies_start = true, bool notifies_end = true);
  bool RunProc2(const ProcedureCall& call, _sEngineRequest::CallEventCallback callback, void* context,
                void* argument);
  // Waits up to `microseconds` until the process can accept `calls` further calls, and returns whether it can. The
  // process must not be terminated meanwhile.
  bool wait_for_free_call_slots(u32 program, u32 process, u32 calls, u32 microseconds) const;

  // Fills `table` with the addresses of the buffers that an operation uses. Only for operations that the firmware
  // executes itself, without the engine; `request` contains the addresses of their buffers.
  void updateReqBarTable(u32 program, u32 operation, const _sEngineRequest& request, u32* table,
                         u32 count) const;

 private:
  struct ProgramEntry {
    CQtxProgram program{"prog", nullptr};
    bool is_used = false;
    u32 processes = 0;
  };
  struct FromHeapOrNull {  // base of types whose `new` returns null if the heap is exhausted
    static void* operator new(std::size_t size) noexcept { return _zqmMalloc(size); }
    static void operator delete(void* object) { _zqmFree(object); }
  };
  struct SavedCall : FromHeapOrNull {
    explicit SavedCall(const ProcedureCall& call) : record(call) {}
    const ProcedureCall record;
  };
  struct Process : FromHeapOrNull {
    Process(u32 program, CSharedMemory& host, u32 operations, u32 descriptor_capacity);
    // Returns the address of the first task descriptor of this operation.
    u64 descriptor(u32 request, u32 operation) const;
    void copy_descriptors(const CQtxProgram& from) const;

    const u32 program, operation_count, descriptor_capacity;
    const HostAllocation descriptors;
    bool is_terminating = false;
    u32 free_calls = (1 << kMaxCallsPerProcess) - 1;  // a bit for each slot
    _sEngineRequest requests[kMaxCallsPerProcess];
    std::optional<HostMemory> statistics[kMaxCallsPerProcess];    // for calls with statistics
    std::unique_ptr<const SavedCall> saved[kMaxCallsPerProcess];  // calls to be saved as files of the host
  };

  void msgHandler(_sMessage& message, u64 size) override;
  const ProgramEntry* GetProgInfo(u32 program) const;
  Process* GetProcInfo(u32 process, u32 program) const;
  bool set_program(CQtxProgram& program, const ProgramLoadCommand& record) const;
  u32 allocate_process(u32 program);
  void release_process(u32 process, u32 program);

  // Functions that run procedure calls.
  _sEngineRequest* RunProcInternal(const ProcedureCall& call);  // null: refused
  bool is_valid_call(const CQtxProgram& program, const ProcedureCall& call) const;
  bool fill_request(_sEngineRequest& request, const Process& process, const CQtxProgram& program,
                    const ProcedureCall& call) const;
  bool fill_buffers(_sEngineRequest& request, const CQtxProgram& program, const Operation& operation,
                    std::span<const ProgramBuffer> buffers) const;
  bool fill_base_addresses(u32* bars, const CQtxProgram& program, const Operation& operation,
                           std::span<const SoftwareOperationBuffer> buffers) const;
  void clear_outputs(const ProcedureCall& call) const;
  bool add_statistics(_sEngineRequest& request, const ProcedureCall& call);
  bool submit(_sEngineRequest& request);
  void handle_event(_sEngineRequest& request, eEngineRequestCallBackEvent event, void* extra);
  void notify_client(const _sEngineRequest& request, eEngineRequestCallBackEvent event);
  void notify_reset(_sEngineRequest* const* running);
  void save_call(const _sEngineRequest& request) const;
  void end_call(const _sEngineRequest& request);
  static void QtxCallBack(_sEngineRequest& request, eEngineRequestCallBackEvent event, void* extra);

  CSharedMemory& host_;
  CQtxProgramInfo information_;
  CQtxEngineExeLoopY59 engine_;
  CQtxEngineClient client_;
  CRPCClient events_;

  // Protects all following members. The engine's callbacks acquire this lock while the engine itself is locked. So the
  // engine must never be called with this lock held.
  const PoolObject<CResourcePool> mutex;
  ProgramEntry programs_[kMaxPrograms];
  std::unique_ptr<Process> processes_[kMaxProcesses];
  CIndexPool program_ids_{kMaxPrograms}, process_ids_{kMaxProcesses};

  // Settings of the host.
  bool verifyOnLoad = true, checkTaskIds = true;
  u32 dbgEventCfg = 0;   // selects how a call's debug events are printed at its end
  u32 auxValue = kNoId;  // unless this is kNoId, output buffers are filled with zeros before each call
  // Whether calls and their statistics are saved to files of the host.
  bool saves_calls_ = false, saves_statistics_ = false;
  bool is_read_only_ = false, checks_read_only_ = false;
  bool bypasses_graph_engine_ = true;
};
