// Runs the host's procedure calls in the order of their arrival, while the controller continues to answer commands. For
// measurements, it can repeat each call many times.
#pragma once
#include <atomic>

#include "neural/engine/programs/program_manager.h"
#include "neural/framework/tasks/io_object.h"

class CQtxCallManagerY59 : public CFilter {
 public:
  static inline CQtxCallManagerY59* instance = nullptr;
  static constexpr u32 kMaxCalls = 120;

  explicit CQtxCallManagerY59(CQtxProgramManager* pProgManager);
  ~CQtxCallManagerY59() override;

  // Submits a call, after waiting for a free entry. The call's events are reported to the callback or, if there is
  // none, to the host.
  int SendCall(const ProcedureCall& call, _sEngineRequest::CallEventCallback callback = nullptr,
               void* context = nullptr, void* argument = nullptr);
  // Waits until all calls so far have been submitted, including the repetitions that the host has requested with
  // propertyWrite(). After one second, drops the remaining repetitions, so that the host need not wait for all of them.
  void flushRequest();
  void propertyWrite(u32 property, u32 value);
  void Info(PrintFunction out) const override;

 private:
  struct Call {
    ProcedureCall record;
    _sEngineRequest::CallEventCallback callback;
    void *context, *argument;
  };

  int SignalProcessor(_ksq_semaphore* semaphore) override;
  void run(const Call& call);
  void repeat(const ProcedureCall& call, u32 times);
  bool wait_for_free_call_slots(const ProcedureCall& call, u32 calls = 1) const;
  template <typename Condition>
  void wait_for_calls(Condition condition);
  static void batch_callback(u32 program, u32 process, u32 procedure, u64 uuid, u32 event, void* manager,
                             void* is_last);

  CQtxProgramManager& programs_;
  const std::unique_ptr<Call[]> calls_{new Call[kMaxCalls]};  // used in rotation
  // Numbers of calls since the start: accepted from the host or the firmware, and submitted to the program manager.
  std::atomic<u64> accepted_ = 0, submitted_ = 0;
  const PooledSignal myIntSema;  // signalled when there are calls

  std::atomic<u32> repeatCount = 1;
  std::atomic<bool> ends_repetitions_ = false;
};
