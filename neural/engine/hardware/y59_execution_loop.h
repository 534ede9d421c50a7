// The execution loop of this generation of the engine. The workloop's gate serialises whoever calls with the engine's
// events, so requests reach the engine without a detour.
#pragma once
#include "neural/engine/hardware/execution_loop.h"
#include "neural/engine/hardware/task_queues.h"
#include "neural/framework/objects/duty.h"

class CQtxEngineExeLoopY59 : public CQtxEngineExeLoop {
 public:
  CQtxEngineExeLoopY59();

  int SendHWRequest(u32 user, _sEngineRequest& request, u32 job) override;
  int SendAbortRequest(u32 user, u32 job) override;
  void WaitAllIdle() override;
  void powerUpQtx() override {}
  void powerDownQtx() override {}
  void setAbortMode(u8 mode) override { modeConfig.abortMode = mode; }
  void setResetMode(u8 mode) override { modeConfig.resetMode = mode; }
  void setTaskSwitchEventDisp(u8 on) override { modeConfig.taskSwitchEventDisp = on; }
  void Reset() override {}

 private:
  struct Job {
    RequestList waiting;
    u32 priority = 0;  // of its requests that are ready or in the engine
    u32 count = 0;     // of those

    bool admits(const _sEngineRequest& request) const { return !count || priority == request.hwPriority; }
  };
  Job& job_of(const _sEngineRequest& request) { return jobs_[request.userId][request.jobId]; }
  void make_ready(_sEngineRequest& request);
  void drop(_sEngineRequest& request);
  void refill();
  void push(_sEngineRequest& request, u32 slot);
  void handle_events();
  void finish(u32 network);
  bool isQtxIdle() const;

  Workloop workloop_;
  struct {
    u8 abortMode = 1, resetMode = 0, taskSwitchEventDisp = 0;
  } modeConfig;
  TaskQueues engine_;
  Job jobs_[kClients][kJobs];
  RequestList ready_[kPriorities];
  _sEngineRequest* running_[kPriorities][kQueueSlots] = {};
  Duty<CQtxEngineExeLoopY59, &CQtxEngineExeLoopY59::handle_events> events_;
};
