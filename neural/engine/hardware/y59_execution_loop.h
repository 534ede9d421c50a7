// The execution loop for this generation of the engine. The gate of `workloop_` protects the engine from simultaneous
// use. Callers that have entered it pass their requests to the engine directly, so no other thread must be woken.
#pragma once
#include "neural/engine/hardware/engine_core.h"
#include "neural/engine/hardware/engine_events.h"
#include "neural/engine/hardware/execution_loop.h"
#include "neural/engine/hardware/task_manager.h"
#include "neural/engine/hardware/tunables.h"
#include "neural/framework/objects/workloop_task.h"

class CQtxEngineExeLoopY59 : public CQtxEngineExeLoop {
 public:
  CQtxEngineExeLoopY59();

  int SendHWRequest(u32 user, _sEngineRequest& request, u32 job) override;
  int SendAbortRequest(u32 user, u32 job) override;
  bool WaitAllIdle() override;
  bool is_making_progress() override;
  void powerUpQtx() override;
  void powerDownQtx() override;
  void updateDSID(u32 stream) override { tunables_->updateDSID(stream, stream, stream); }
  void setAbortMode(u8 mode) override { modeConfig.abortMode = mode; }
  void setResetMode(u8 mode) override { modeConfig.resetMode = mode; }
  void setTaskSwitchEventDisp(u8 on) override;
  void Reset() override;

 private:
  // Number of networks that the engine can hold; they are numbered from 1 to 63.
  static constexpr u32 kMaxNetworks = 63;
  // In microseconds. When no network has ended for kStallCheckDelay, the engine counts as hung if it then begins no
  // further task within kMaxTaskTime.
  static constexpr u64 kStallCheckDelay = 2'000'000, kMaxTaskTime = 100'000;
  static constexpr u32 kNoTask = ~0u;
  struct Job {
    RequestList waiting;
    u32 priority = 0;  // priority of the job's requests that are ready or in the engine
    u32 count = 0;     // number of the job's requests that are ready or in the engine

    bool accepts_request(const _sEngineRequest& request) const {
      return !count || priority == request.hwPriority;
    }
  };
  Job& job_of(const _sEngineRequest& request) { return jobs_[request.userId][request.jobId]; }

  void add_ready_request(_sEngineRequest& request);
  void refill_queues();
  void refill_queues(u32 queue);
  void push(_sEngineRequest& request, u32 slot);
  void open_debug_entry(_sEngineRequest& request) const;
  void enqueue(_sEngineRequest& request, u32 slot);
  bool isQtxIdle();
  // Returns null if the request is ready, or the reason for its wait.
  const char* isHWReady(const _sEngineRequest& request) const;
  void trace_queued_work() const;
  void record_progress();
  bool has_stalled();
  void schedule_power_off(u64 microseconds = 50);
  void power_off_if_idle();

  static int EventIsr(void* loop);
  static int DbgEventIsr(void* loop);
  void handle_events();
  void handle_debug_events();
  void trace_event(EngineEvent event, bool is_aborted) const;
  void process_events();
  void process_debug_events();
  bool needs_debug_interrupts() const;
  void finish(_sEngineRequest& request, eEngineRequestCallBackEvent event);
  _sEngineRequest* find_request_of_network(u32 network) const {  // null: the network is not running
    return network <= kMaxNetworks ? by_network_[network] : nullptr;
  }
  void printTaskSwitchEvent(const EngineDebugEvent& reported, const _sEngineRequest& request) const;
  void handleResetSimple();

  // The steps of aborting requests (aborts.cpp).
  void drop_request(_sEngineRequest& request);
  void handleAbort_raisePriority(const Job& job);
  void handleAbort_abortRaisePriority(const Job& job);
  void raise_priority(_sEngineRequest& request);
  bool has_left_engine(const _sEngineRequest& request) const;
  void end_failed_requests();
  void finish_aborted(_sEngineRequest& request);
  void restart(_sEngineRequest& request, u32 slot);
  template <typename Filter>
  void abort_queue(u32 queue, Filter should_abort);
  bool wait_until_idle_or_stalled() const;
  _sEngineRequest* stop_engine(u32 queue);
  void reset_core();

  Workloop workloop_;
  struct {
    u8 abortMode = 1, resetMode = 0, taskSwitchEventDisp = 0;
  } modeConfig;
  CVrbTMDrvY59 pVrbDrv;
  CVrbTDDrvY59 pVrbTDDrv;
  CVrbNEDrv core_;
  const EngineEvents events_;
  TunableManager* const tunables_;

  Job jobs_[kClientCount][kMaxJobs];
  RequestList ready_[kPriorityCount];
  u32 has_ready_ = 0;  // a bit for each queue that may contain requests
  _sEngineRequest* running_[kPriorityCount][kQueueSlotCount] = {};
  CIndexPool networks_{kMaxNetworks};
  _sEngineRequest* by_network_[kMaxNetworks + 1] = {};
  u32 tasks_in_engine_ = 0;
  bool has_failed_requests_ = false;  // whether a request in the engine has failed
  bool isAllIdle = true;
  u64 last_progress_ = 0;
  // The engine's latest task when has_stalled() last read it from the engine, which it only does if a network takes
  // long. kNoTask: not read since the latest network ended.
  u32 last_task_ = kNoTask;

  _ksq_timer_call pFrameDoneTimer{}, power_off_timer_{};
  WorkloopTask<CQtxEngineExeLoopY59, &CQtxEngineExeLoopY59::handle_events> event_task_;
  WorkloopTask<CQtxEngineExeLoopY59, &CQtxEngineExeLoopY59::handle_debug_events> debug_event_task_;
  WorkloopTask<CQtxEngineExeLoopY59, &CQtxEngineExeLoopY59::handleResetSimple> timed_out_;
  WorkloopTask<CQtxEngineExeLoopY59, &CQtxEngineExeLoopY59::power_off_if_idle> power_off_task_;
};
