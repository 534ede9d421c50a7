#include "neural/engine/control/call_manager.h"

#include <algorithm>

#include "kernel/threads/wait.h"
#include "neural/protocol/commands.h"

namespace {
constexpr int kCallPriority = 24;
constexpr u32 kBatchSize = 8;
}  // namespace

CQtxCallManagerY59::CQtxCallManagerY59(CQtxProgramManager* pProgManager)
    : CFilter("QtxCallManager", nullptr, kCallPriority, 0, 0, 0), programs_(*pProgManager) {
  ZQM_ASSERT_TEXT(pProgManager, "__null != pProgManager");
  ZQM_ASSERT_TEXT(!instance, "__null == instance");
  constexpr u64 kStackSize = 1024;
  Spawn(kStackSize, {myIntSema});
  Start();
  instance = this;
}
CQtxCallManagerY59::~CQtxCallManagerY59() {
  ZQM_ASSERT_TEXT(instance == this, "instance == this");
  End();
  instance = nullptr;
}

template <typename Condition>
void CQtxCallManagerY59::wait_for_calls(Condition condition) {
  constexpr u32 kTimeout = 1'000'000;  // in microseconds
  if (wait_until(&submitted_, kTimeout, condition)) return;
  ends_repetitions_ = true;
  wait_until(&submitted_, condition);
  ends_repetitions_ = false;
}

int CQtxCallManagerY59::SendCall(const ProcedureCall& call, _sEngineRequest::CallEventCallback callback,
                                 void* context, void* argument) {
  const u64 number = accepted_;
  wait_for_calls([this, number] { return number - submitted_ < kMaxCalls; });
  Call& own = calls_[number % kMaxCalls];
  const u64 used = std::min(call.buffer_count, kMaxCallBuffers) * sizeof(ProgramBuffer);
  std::memcpy(&own.record, &call, offsetof(ProcedureCall, buffers) + used);
  own.callback = callback;
  own.context = context;
  own.argument = argument;
  accepted_ = number + 1;
  ignore(KSQ_semaphore_signal(myIntSema));
  return 0;
}

void CQtxCallManagerY59::flushRequest() {
  wait_for_calls([this, accepted = u64{accepted_}] { return submitted_ >= accepted; });
}

void CQtxCallManagerY59::propertyWrite(u32 property, u32 value) {
  if (property == kCallRepetitionCount)
    repeatCount = value;
  else
    ZQM_ERROR(*this, "Unknown property");
}

void CQtxCallManagerY59::Info(PrintFunction out) const {
  CFilter::Info(out);
  const std::size_t waiting = accepted_ - submitted_;
  out("  out = %zu, avail = %zu\n", waiting, kMaxCalls - waiting);
}

int CQtxCallManagerY59::SignalProcessor(_ksq_semaphore*) {
  while (submitted_ != accepted_) {
    run(calls_[submitted_ % kMaxCalls]);
    ++submitted_;
    ignore(_ksq_thread_wakeup_all(&submitted_));
  }
  return 0;
}

void CQtxCallManagerY59::run(const Call& call) {
  CRPCClient::instance->wait_for_host();
  if (call.callback)
    programs_.RunProc2(call.record, call.callback, call.context, call.argument);
  else if (const u32 times = repeatCount; times >= 2)
    repeat(call.record, times);
  else
    programs_.RunProc(call.record);
}

// Runs a call repeatedly. For the host this is a single call: it is only notified of the start of the first run and of
// the end of the last one. Further calls from the host wait until the repetitions have ended.
void CQtxCallManagerY59::repeat(const ProcedureCall& call, u32 times) {
  if (!programs_.RunProc(call, true, false)) return;
  for (u32 i = 0; i < times && wait_for_free_call_slots(call); ++i) {
    if (ends_repetitions_) {
      ZQM_MESSAGE("the host waits: %u runs instead of %u\n", i, times);
      break;
    }
    if (i && i % kBatchSize == 0) CLogger::Print("Waited out one batch done %u\n", i);
    const bool ends_batch = (i + 1) % kBatchSize == 0 || i + 1 == times;
    if (!programs_.RunProc2(call, batch_callback, this, reinterpret_cast<void*>(u64{ends_batch}))) break;
  }
  wait_for_free_call_slots(call, CQtxProgramManager::kMaxCallsPerProcess);
  programs_.RunProc(call, false, true);
}

// Waits until the call's process can accept `calls` further calls. Returns false if the engine hangs, because no call
// ends then.
bool CQtxCallManagerY59::wait_for_free_call_slots(const ProcedureCall& call, u32 calls) const {
  constexpr u32 kTimeout = 2000;  // in microseconds; then checks again whether the engine works
  for (bool may_end = true; may_end;) {
    may_end = CQtxEngineExeLoop::mInstance->is_making_progress();
    if (programs_.wait_for_free_call_slots(call.program, call.process, calls, may_end ? kTimeout : 0))
      return true;
  }
  return false;
}

void CQtxCallManagerY59::batch_callback(u32 program, u32 process, u32 procedure, u64, u32 event, void*,
                                        void* ends_batch) {
  CLogger::Print("Got an event from the QTXEngine : %u %u %u %u \n", program, process, procedure, event);
  if (event == kRequestDone && ends_batch)
    CLogger::Print("Signal one batch done : %u %u %u %u \n", program, process, procedure, event);
}
