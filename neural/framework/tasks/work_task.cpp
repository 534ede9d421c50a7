#include "neural/framework/tasks/work_task.h"

#include "kernel/threads/thread.h"
#include "neural/framework/reports/time_code.h"
#include "neural/framework/reports/trace_buffer.h"

namespace {
constexpr u32 kMaxPendingInterrupts = 25, kInputPipeDepth = 10, kInterruptQueueLength = 100;
constexpr u64 kStackSize = 1024;

u64 current_thread() {
  u64 identity = 0;
  ignore(KSQ_thread_get_attribute(nullptr, KSQ_THREAD_IDENTITY, &identity));
  return identity;
}
}  // namespace

CWorkThreadInfo::CWorkThreadInfo(const char* name, CObject* parent) : CObject(name, parent) {
  ZQM_ASSERT_TEXT(!pInstance, "__null == pInstance");
  pInstance = this;
}
CWorkThreadInfo::~CWorkThreadInfo() {
  ZQM_ASSERT(this == pInstance);
  pInstance = nullptr;
}

CWorkThreadInfo::Entry* CWorkThreadInfo::find(u64 thread) {
  for (Entry& entry : entries_)
    if (entry.core && entry.thread == thread) return &entry;
  return nullptr;
}

bool CWorkThreadInfo::AddWorkThread(CWorkTaskCore* core, u32 id) {
  ZQM_ASSERT_TEXT(core, "__null != pThread");
  const CScopedLock guard(&threadLock);
  const u64 thread = current_thread();
  if (find(thread)) return false;
  for (Entry& entry : entries_) {
    if (entry.core) continue;
    entry = {thread, core, id};
    return true;
  }
  return false;
}

bool CWorkThreadInfo::DeleteCurrThread(CWorkTaskCore* core) {
  const CScopedLock guard(&threadLock);
  Entry* const entry = find(current_thread());
  if (!entry || entry->core != core) return false;
  *entry = {};
  return true;
}

CWorkTask::CWorkTask(u32 id, u32 depth, u32 priority)
    : id_(id),
      priority_(200 - static_cast<int>(priority)),
      messages_(msgQCreate(sizeof(_sMessage), depth)),
      interrupts_(msgQCreate(sizeof(_sIntInfo), kMaxPendingInterrupts)) {
  ZQM_ASSERT_TEXT(messages_ != msgQId_Invalid, "msgQId_Invalid != msgQ");
  ZQM_ASSERT_TEXT(interrupts_ != msgQId_Invalid, "msgQId_Invalid != intQ");
  core_ = std::make_unique<CWorkTaskCore>(this, priority_, 100, 1);
}
CWorkTask::~CWorkTask() {
  end();
  msgQDelete(messages_);
  msgQDelete(interrupts_);
}
void CWorkTask::end() { core_.reset(); }

bool CWorkTask::sendMsg(_sMessage& message, bool) {
  msgQSend(messages_, &message, sizeof message);
  core_->notify();
  return true;
}

void CWorkTask::serve_queues() {
  _sMessage message;
  for (std::size_t size = sizeof message; msgQRecv(messages_, &message, &size) == 0;)
    msgHandler(message, size);
  debug("WL: Finished all message handler\n");
  _sIntInfo info;
  for (std::size_t size = sizeof info; msgQRecv(interrupts_, &info, &size) == 0;) intHandler(info, size);
  debug("WL: Finished all interrupt handler\n");
}

CWorkTaskCore::CWorkTaskCore(CWorkTask* work, int priority, u64, u64 channels)
    : CMultiFilter("myWork", nullptr, priority, channels, channels, 1, 1, 2, 1, 1),
      pWorkIn(work),
      pipe_("DCNPipeIn", this, kInputPipeDepth),
      interrupts_(kInterruptQueueLength) {
  NEURAL_TRACE(*this, "%s: Start the initialization! (%p)\n", name(), static_cast<void*>(this));
  ZQM_ASSERT_TEXT(pWorkIn, "__null != pWorkIn");
  Spawn(kStackSize, {semaProcDone});
  Setup();
  Start();
  ChannelStart(0);
  BindInput(0, 0, 0, &pipe_);
  NEURAL_TRACE(*this, "%s: Created! (%p)", name(), static_cast<void*>(this));
}

CWorkTaskCore::~CWorkTaskCore() {
  ChannelStop(0, -1);
  Stop();
  End();
}

void CWorkTaskCore::notify() {
  const zqmMsg message = zqmMsg::data(sReq{sReq::kServeQueues, 16, {}});
  pipe_.Post(&message, -1);
}

void CWorkTaskCore::Started() {
  CWorkThreadInfo::pInstance->AddWorkThread(this, pWorkIn->id());
  FilterStarted();
}
void CWorkTaskCore::Stopped() {
  CWorkThreadInfo::pInstance->DeleteCurrThread(this);
  FilterStopped();
}

void CWorkTaskCore::DataProcessor(u64 input, u64 length, void* data) {
  constexpr double kTicks = 6000;  // ticks per millisecond
  handle_request(input, length, data);
  NEURAL_TRACE(*this, "WorkTask Core Finished One Request @ %f ms\n",
               static_cast<double>(IspTimeCodeGet()) / kTicks);
}

void CWorkTaskCore::handle_request(u64 input, u64 length, void* data) {
  if (input != InputIndexGet(InputChannelGet(input), 0, 0)) return;
  ZQM_ASSERT_TEXT(data, "__null != pRequest");
  ZQM_ASSERT_TEXT(length == sizeof(sReq), "size == sizeof(sReq)");
  sReq& request = *static_cast<sReq*>(data);
  if (request.kind == sReq::kServeQueues) return pWorkIn->serve_queues();
  if (request.kind != sReq::kCallProcedure || request.procedure.marker != _sRpcMsg::kValidMarker) return;
  _sRpcMsg reply{};
  pWorkIn->rpcHandler(request.procedure, reply);
}

int CWorkTaskCore::CmdProcessor(u32 code, u64, u64, void*) {
  ZQM_ASSERT(code <= 1);
  return 0;
}

int CWorkTaskCore::SignalProcessor(_ksq_semaphore* semaphore) {
  if (semaphore != semaProcDone) return 0;
  while (auto info = interrupts_.read()) pWorkIn->intHandler(*info, sizeof *info);
  return 0;
}
