#include "neural/engine/reports/rpc_client.h"

#include <algorithm>
#include <cstring>

#include "neural/engine/reports/trace_buffer.h"

namespace {
constexpr u32 kTag = 0x52504343, kTraceTag = 0x4D495343;  // "RPCC", "MISC"
constexpr int kPriority = 20, kPipeDepth = 100, kSecondPipeDepth = 10;
constexpr u64 kStackSize = 4096;
constexpr u16 kLastSequence = 0xFFFE;
}  // namespace

CRPCClient::CRPCClient(Channel& channel, CSharedMemory& host)
    : CFilter("RPCDaemon", nullptr, kPriority, 2, 0, 0),
      channel_(channel),
      memory_(host, kMessages * kMessageSize, kTag),
      trace_memory_(host, sizeof(TraceGroup), kTraceTag),
      pipe_("CRPCClientPipe", this, kPipeDepth),
      second_pipe_("CRPCClientPipe", this, kSecondPipeDepth) {
  ZQM_ASSERT_TEXT(!instance, "__null == instance");
  ZQM_ASSERT_TEXT(memory_.address(), "pCmdBuf != __null");
  ZQM_ASSERT_TEXT(trace_memory_.address(), "traceBufferShare");
  traceFlushTimer.callback = [](void* flush) {
    ignore(KSQ_semaphore_signal(static_cast<_ksq_semaphore*>(flush)));
  };
  traceFlushTimer.argument = traceFlushSema;
  Spawn(kStackSize, {cmdSemaT2H, traceFlushSema});
  Setup();
  Start();
  BindInput(0, &pipe_);
  BindInput(1, &second_pipe_);
  channel_.notify(cmdSemaT2H);
  instance = this;
}
CRPCClient::~CRPCClient() {
  instance = nullptr;
  KSQ_timer_cancel(&traceFlushTimer);
  channel_.notify(nullptr);
  End();
}

template <typename Message>
int CRPCClient::post(Message& message, u32 size, _ksq_semaphore* answered, u32* result) {
  u64 index;
  {
    const LockGuard guard(calls_lock_);
    index = free_calls_.Get();
  }
  if (index == CIndexPool::invalidIndex) {
    ZQM_MESSAGE("out of command cache!\n");
    return -1;
  }
  Call& call = calls_[index];
  call.size = size;
  call.answered = answered;
  call.result = result;
  std::memcpy(call.message, &message, sizeof message);
  const zqmMsg command = zqmMsg::command(kSend, index);
  return pipe_.Post(&command, -1);
}

template <typename Message>
int CRPCClient::post_and_wait(Message& message, u32 size, _ksq_lock& alone, u32* result) {
  const LockGuard guard(alone);
  _ksq_semaphore answered;
  if (post(message, size, &answered, result) != 0) return -1;
  while (KSQ_ST_IS_ERROR(KSQ_semaphore_wait(&answered))) {
  }
  return 0;
}

void CRPCClient::ProgramEvent(u32 program, u32 process, u32 procedure, u64 uuid, u32 status,
                              _ksq_semaphore* answered) {
  ::ProgramEvent event{{0, CVRB_CMD_PROGRAM_EVENT, 0}, uuid, program, process, procedure,
                       ProgramEventStatus{status}};
  NEURAL_TRACE(*this, "Program Event (0x%x) (0x%x 0x%x 0x%x 0x%zx)\n", status, procedure, process, program,
               std::size_t{uuid});
  post(event, sizeof event, answered);
}

void CRPCClient::DbgEvent(u32 word1, u32 word2, u32 word3, u32 word4, u64 uuid, u32 kind,
                          _ksq_semaphore* answered) {
  DebugEvent event{{0, CVRB_CMD_DBG_EVENT, 0}, uuid, {word1, word2, word3, word4}, kind, 0};
  NEURAL_TRACE(*this, "Dbg Event (0x%x) (0x%x 0x%x 0x%x 0x%x 0x%zx)", kind, word3, word2, word1, word4,
               std::size_t{uuid});
  post(event, sizeof event, answered);
}

void CRPCClient::signalResetNotification(bool begins, bool has_ended, const u16* programs) {
  constexpr u16 kNone = 0xFFFF;
  ResetNotification message{
      {0, CVRB_CMD_CH_RESET_NOTIFICATION, 0}, 0, u32{begins} | u32{has_ended} << 1, 0, {}, 0};
  for (u32 i = 0; programs && i < ResetNotification::kMost; ++i)
    if (programs[i] != kNone) message.programs[message.count++] = programs[i];
  NEURAL_TRACE(*this, "sending reset notification to driver");
  post_and_wait(message, sizeof message, resetMutex);
}

int CRPCClient::call_file(FileCall& call, const char* name, u32 name_length, _ksq_semaphore* answered,
                          u32* result) {
  ZQM_ASSERT_TEXT(name_length <= FileCall::kLongestName, "nameLen <= maxNameLen");
  ZQM_ASSERT(name);
  call.header.id = CVRB_CMD_BACK_CHANNEL_RPC;
  call.one = 1;
  call.argument_count = call.function == FileCall::kInformation ? 1 : 2;
  call.names_size = kFileNamesSize;
  std::memcpy(call.name, name, name_length);
  call.name_length = name_length;
  return answered ? post(call, kFileCallSize, answered, result)
                  : post_and_wait(call, kFileCallSize, file_lock_, result);
}
int CRPCClient::FileInfo(const char* name, u32 name_length, u32* file_length, _ksq_semaphore* answered) {
  ZQM_ASSERT_TEXT(file_length, "fileLen");
  FileCall call{};
  call.function = FileCall::kInformation;
  return call_file(call, name, name_length, answered, file_length);
}
int CRPCClient::FileRead(const char* name, u32 name_length, u64 data, u32 length, u32 offset,
                         _ksq_semaphore* answered) {
  FileCall call{};
  call.function = FileCall::kRead;
  call.data = data;
  call.length = call.last = length;
  call.value = offset;
  return call_file(call, name, name_length, answered);
}
int CRPCClient::FileWrite(const char* name, u32 name_length, u64 data, u32 length, bool appends,
                          _ksq_semaphore* answered) {
  FileCall call{};
  call.function = FileCall::kWrite;
  call.data = data;
  call.length = call.value = length;
  call.last = appends;
  return call_file(call, name, name_length, answered);
}

int CRPCClient::PropertyWrite(u32 property, u32 value) {
  constexpr u32 kLongestFlushTime = 30;
  switch (property) {
    case 0x1601: {
      PowerNotification message{{0, CVRB_CMD_CH_POWER_CONTROL, 0}, 0, value != 0};
      return post_and_wait(message, sizeof message, power_lock_);
    }
    case 0x1602: trace_types_ = value; return 0;
    case 0x1603:
      if (value < kLongestFlushTime) trace_flush_time_ = value;
      return 0;
    case 0x1604:
      if (value <= 1) property_1604_ = value ? 255 : 0;
      return 0;
    default: return -1;
  }
}

void CRPCClient::add_trace_point(u16 point, const u32 (&values)[4]) {
  KSQ_timer_cancel(&traceFlushTimer);
  if (trace_points_.add(point, values))
    request_trace_post();
  else
    KSQ_timer_call_after(&traceFlushTimer, trace_flush_time_ * 1000);
}

void CRPCClient::request_trace_post() {
  const zqmMsg command = zqmMsg::command(kTracePost, 0);
  if (second_pipe_.Post(&command, 0) != 0) ZQM_WARNING(*this, "%s: KTrace lost", name());
}

int CRPCClient::CmdProcessor(u32 code, u64, u64, void* data) {
  if (code == kTracePost) return send_trace_points(), 0;
  ZQM_ASSERT_TEXT(code == kSend, "false");
  u64 index;
  std::memcpy(&index, data, sizeof index);
  Call& call = calls_[index];
  call.token = u32{sequence_} << 16 | static_cast<u32>(index);
  sequence_ = sequence_ < kLastSequence ? sequence_ + 1 : 0;
  waiting_.Put(&call);
  send_waiting();
  return 0;
}

int CRPCClient::SignalProcessor(_ksq_semaphore* semaphore) {
  semaphore == cmdSemaT2H ? take_answers() : send_trace_points();
  return 0;
}

void CRPCClient::send_waiting() {
  while (waiting_.count() && channel_.has_room()) {
    const auto place = std::ranges::find(with_host_, nullptr);
    if (place == std::end(with_host_)) return;
    Call& call = *static_cast<Call*>(waiting_.Get());
    *place = &call;
    const u64 address = memory_.address() + static_cast<u64>(place - with_host_) * kMessageSize;
    std::memcpy(call.message, &call.token, sizeof call.token);
    if (call.size == kFileCallSize)
      reinterpret_cast<FileCall*>(call.message)->names = address + kFileCallSize;
    std::memcpy(reinterpret_cast<void*>(address), call.message, sizeof call.message);
    channel_.send({address, call.size, call.size});
  }
}

void CRPCClient::take_answers() {
  while (const auto message = channel_.receive()) take_answer(*message);
  send_waiting();
}

// Only the place is believed: it tells which message this must be.
void CRPCClient::take_answer(const Message& message) {
  if (message.address == trace_memory_.address() && has_host_trace_) {
    has_host_trace_ = false;
    return send_trace_points();
  }
  const u64 index = (message.address - memory_.address()) / kMessageSize;
  if (index >= kMessages || !with_host_[index]) {
    ZQM_ERROR(*this, "not one of our messages: %zx", std::size_t{message.address});
    return;
  }
  Call& call = *std::exchange(with_host_[index], nullptr);
  if (call.result)
    *call.result =
        reinterpret_cast<const volatile FileCall*>(memory_.address() + index * kMessageSize)->value;
  _ksq_semaphore* const answered = call.answered;
  {
    const LockGuard guard(calls_lock_);
    free_calls_.Return(static_cast<u64>(&call - calls_.get()));
  }
  if (answered) ignore(KSQ_semaphore_signal(answered));
}

void CRPCClient::send_trace_points() {
  if (has_host_trace_ || !channel_.has_room()) return;  // they go out when it comes back
  auto& group = *reinterpret_cast<TraceGroup*>(trace_memory_.address());
  group.count = trace_points_.take(group.points);
  if (!group.count) return;
  group.token = u32{sequence_} << 16 | kCalls;
  sequence_ = sequence_ < kLastSequence ? sequence_ + 1 : 0;
  group.id = CVRB_CMD_CH_SIGNPOST_NOTIFICATION_GROUP;
  has_host_trace_ = true;
  channel_.send({trace_memory_.address(), sizeof group, sizeof group});
}
