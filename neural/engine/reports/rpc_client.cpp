#include "neural/engine/reports/rpc_client.h"

#include <bit>
#include <cstring>

#include "kernel/threads/wait.h"
#include "neural/framework/reports/time_code.h"
#include "neural/protocol/commands.h"

namespace {
constexpr int kPriority = 20;
constexpr u64 kStackSize = 4096;
constexpr u16 kMaxSequenceNumber = 0xFFFE;
// The lower half of the token of messages that contain a group of trace points. In the tokens of all other messages,
// the lower half is less than this.
constexpr u32 kTraceTokenIndex = 519;

// Adds a note about an operation to the trace buffer. The host requests such operations rarely, so the note is added at
// every debug level. It contains the client's debug level, but does not depend on it.
void log_debug(const CRPCClient& client, const char* format, u32 value = 0) {
  if (CTraceBuffer::instance)
    CTraceBuffer::instance->addItem(static_cast<u32>(client.debug_level()), format, value);
}
}  // namespace

CRPCClient::CRPCClient(Channel& channel, CSharedMemory& host)
    : CFilter("RPCDaemon", nullptr, kPriority, 0, 0, 0),
      channel_(channel),
      memory_(host, kMessageCount * kMessageSize, "RPCC"),
      trace_memory_(host, sizeof(TraceGroup), "MISC") {
  ZQM_ASSERT_TEXT(!instance, "__null == instance");
  ZQM_ASSERT_TEXT(memory_.address(), "pCmdBuf != __null");
  ZQM_ASSERT_TEXT(trace_memory_.address(), "traceBufferShare");
  traceFlushTimer.callback = signal_semaphore;
  traceFlushTimer.argument = traceFlushSema;
  Spawn(kStackSize, {cmdSemaT2H, traceFlushSema});
  Setup();
  Start();
  channel_.set_listener(cmdSemaT2H);
  instance = this;
}
CRPCClient::~CRPCClient() {
  instance = nullptr;
  KSQ_timer_cancel(&traceFlushTimer);
  channel_.set_listener(nullptr);
  End();
  for (u32 place = 0; place < kMessageCount; ++place)
    if (!(free_messages_ >> place & 1))
      ZQM_ERROR(*this, "RPCEventMap[%d] is dirty. (No ack from driver) : cmd[%d]", place,
                reinterpret_cast<const HostCallHeader*>(memory_.address() + place * kMessageSize)->id);
}

u32 CRPCClient::next_token(u32 index) {
  const u32 token = u32{sequence_} << 16 | index;
  sequence_ = sequence_ < kMaxSequenceNumber ? sequence_ + 1 : 0;
  return token;
}

// Messages wait in order: while others are waiting, a new message goes to the end of the queue.
int CRPCClient::post(void* message, u32 size, u32 length, Answer answer) {
  const LockGuard guard(sending_);
  const u32 token = next_token(waiting_count_ % kTraceTokenIndex);
  std::memcpy(message, &token, sizeof token);
  const OutgoingMessage how{answer, size, length};
  if (!waiting_count_ && can_send()) {
    send(message, how);
    return 0;
  }
  if (!waiting_.push(how, message)) {
    ZQM_MESSAGE("out of command cache!\n");
    return -1;
  }
  ++waiting_count_;
  return 0;
}

void CRPCClient::wait_for_host() {
  wait_until(&waiting_, [this] { return waiting_.used() <= kMaxWaitingBytes; });
}

bool CRPCClient::can_send() { return free_messages_ && channel_.has_space(); }

void CRPCClient::send(const void* message, const OutgoingMessage& how) {
  const auto place = static_cast<u32>(std::countr_zero(free_messages_));
  free_messages_ &= free_messages_ - 1;
  answers_[place] = how.answer;
  const u64 address = memory_.address() + place * kMessageSize;
  std::memcpy(reinterpret_cast<void*>(address), message, how.length);
  if (how.size == kFileCallSize) reinterpret_cast<FileCall*>(address)->names = address + kFileCallSize;
  PostCmd(address, how.size);
}

void CRPCClient::send_pending_messages() {
  if (!waiting_count_) return;
  for (alignas(8) u8 message[kMaxMessageSize]; waiting_count_ && can_send(); --waiting_count_) {
    const auto how = waiting_.pop<OutgoingMessage>(message);
    send(message, how);
  }
  ignore(_ksq_thread_wakeup_all(&waiting_));
}

template <typename Message>
int CRPCClient::post_and_wait(Message& message, u32 size, _ksq_lock& post_lock, u32* result) {
  const LockGuard guard(post_lock);
  _ksq_semaphore answered;
  if (post(message, size, {&answered, result}) != 0) return -1;
  wait_for_signal(&answered);
  return 0;
}

void CRPCClient::ProgramEvent(u32 program, u32 process, u32 procedure, u64 uuid, u32 status,
                              _ksq_semaphore* answered) {
  ::ProgramEvent event{{0, CVRB_CMD_PROGRAM_EVENT, 0}, uuid, program, process, procedure,
                       ProgramEventStatus{status}};
  NEURAL_TRACE(*this, "Program Event (0x%x) (0x%x 0x%x 0x%x 0x%zx)\n", status, procedure, process, program,
               std::size_t{uuid});
  post(event, sizeof event, {answered, nullptr});
}

void CRPCClient::DbgEvent(u32 word1, u32 word2, u32 word3, u32 word4, u64 uuid, u32 kind,
                          _ksq_semaphore* answered) {
  DebugEvent event{{0, CVRB_CMD_DBG_EVENT, 0}, uuid, {word1, word2, word3, word4}, kind, 0};
  NEURAL_TRACE(*this, "Dbg Event (0x%x) (0x%x 0x%x 0x%x 0x%x 0x%zx)", kind, word3, word2, word1, word4,
               std::size_t{uuid});
  post(event, sizeof event, {answered, nullptr});
}

void CRPCClient::ErrorNotification(u32 stream, u64 value, _ksq_semaphore* answered) {
  ::ErrorNotification message{{0, CVRB_CMD_CH_ERROR_NOTIFICATION, 0},
                              stream,
                              {static_cast<u32>(value), static_cast<u32>(value >> 32)}};
  NEURAL_TRACE(*this, "Error Notification (%d) ch %d being sent to the host.", message.id, stream);
  post(message, sizeof message, {answered, nullptr});
}

void CRPCClient::signalResetNotification(bool begins, bool has_ended, const u16* programs) {
  constexpr u16 kNone = 0xFFFF;
  ResetNotification message{
      {0, CVRB_CMD_CH_RESET_NOTIFICATION, 0}, 0, u32{begins} | u32{has_ended} << 1, 0, {}, 0};
  for (u32 i = 0; programs && i < ResetNotification::kMaxPrograms; ++i)
    if (programs[i] != kNone) message.programs[message.count++] = programs[i];
  log_debug(*this, "sending reset notification to driver");
  NEURAL_TRACE(*this, "Reset Notification (%d) being sent to the host. start=%d, end=%d", message.id, begins,
               has_ended);
  post(message, sizeof message, {});
}

int CRPCClient::call_file_function(FileCall& call, const char* name, u32 name_length, Answer answer) {
  ZQM_ASSERT_TEXT(name_length <= FileCall::kMaxNameLength, "nameLen <= maxNameLen");
  ZQM_ASSERT(name);
  call.header.id = CVRB_CMD_BACK_CHANNEL_RPC;
  call.one = 1;
  call.argument_count = call.function == FileCall::kInformation ? 1 : 2;
  call.names_size = kFileNamesSize;
  std::memcpy(call.name, name, name_length);
  call.name_length = name_length;
  return answer.on_signal ? post(call, kFileCallSize, answer)
                          : post_and_wait(call, kFileCallSize, file_lock_, answer.value);
}
int CRPCClient::FileInfo(const char* name, u32 name_length, u32* file_length, _ksq_semaphore* answered) {
  ZQM_ASSERT_TEXT(file_length, "fileLen");
  FileCall call{};
  call.function = FileCall::kInformation;
  return call_file_function(call, name, name_length, {answered, file_length});
}
int CRPCClient::FileRead(const char* name, u32 name_length, u64 data, u32 length, u32 offset,
                         _ksq_semaphore* answered) {
  FileCall call{};
  call.function = FileCall::kRead;
  call.data = data;
  call.length = call.last = length;
  call.value = offset;
  return call_file_function(call, name, name_length, {answered, nullptr});
}
int CRPCClient::FileWrite(const char* name, u32 name_length, u64 data, u32 length, bool appends,
                          _ksq_semaphore* answered) {
  FileCall call{};
  call.function = FileCall::kWrite;
  call.data = data;
  call.length = call.value = length;
  call.last = appends;
  return call_file_function(call, name, name_length, {answered, nullptr});
}

int CRPCClient::PropertyWrite(u32 property, u32 value) {
  constexpr u32 kMaxFlushTime = 30;
  switch (property) {
    case kReportPower: {
      PowerNotification message{{0, CVRB_CMD_CH_POWER_CONTROL, 0}, 0, value != 0};
      NEURAL_TRACE(*this, "Power Control Notification (0x%x) being sent to the host with Norm %d", message.id,
                   message.norm);
      post_and_wait(message, sizeof message, power_lock_);
      return 0;
    }
    case kTracePointTypes: trace_types_ = value; return 0;
    case kTraceFlushTime:
      log_debug(*this, "QTX_PROPERTY_VUXDAEMON_KTRACE_FLUSH_TIME %d", value);
      if (value < kMaxFlushTime) trace_flush_time_ = value;
      return 0;
    case kUnusedProperty1604:
      if (value <= 1) property_1604_ = value ? 255 : 0;
      return 0;
    default: return -1;
  }
}

void CRPCClient::add_trace_point(u64 type, u32 code, const u32 (&values)[4]) {
  NEURAL_TRACE(*this, "trace type %zu code %d  %d %d %d %d", std::size_t{type}, code, values[0], values[1],
               values[2], values[3]);
  if (!(trace_types_ >> type & 1)) return;
  KSQ_timer_cancel(&traceFlushTimer);
  if (trace_points_.add(static_cast<u16>(type << 8 | code), values))
    signal_semaphore(traceFlushSema);
  else
    schedule_trace_flush();
}

void CRPCClient::schedule_trace_flush() { KSQ_timer_call_after(&traceFlushTimer, trace_flush_time_ * 1000); }

int CRPCClient::SignalProcessor(_ksq_semaphore* semaphore) {
  const LockGuard guard(sending_);
  if (semaphore == cmdSemaT2H) {
    handle_answers();
    return 0;
  }
  NEURAL_TRACE(*this, "%s:[%lld] traceFlushSema is up", name(), 0ll + static_cast<s64>(IspTimeCodeGet()));
  if (has_host_trace_ && trace_points_.count())
    ZQM_ERROR(*this, "[Can't post] Driver has trace shared buffer handle!");
  send_trace_points();
  return 0;
}

void CRPCClient::handle_answers() {
  while (const auto message = channel_.receive()) handle_answer(firmware_address(message->address));
  send_pending_messages();
}

// Identifies the answered message only by its address; nothing else that the host returns is trusted.
void CRPCClient::handle_answer(u64 address) {
  if (address == trace_memory_.address() && has_host_trace_) {
    has_host_trace_ = false;
    const u32 waiting = trace_points_.count();
    if (waiting >= TraceGroup::kMaxPoints) return send_trace_points();
    if (waiting) schedule_trace_flush();  // more trace points may be added before the group is sent
    return;
  }
  const u64 offset = address - memory_.address(), place = offset / kMessageSize;
  if (place >= kMessageCount || free_messages_ >> place & 1) {
    ZQM_ERROR(*this, "not one of our messages: %zx", std::size_t{address});
    return;
  }
  const Answer answer = answers_[place];
  if (answer.value)
    *answer.value =
        reinterpret_cast<const volatile FileCall*>(memory_.address() + place * kMessageSize)->value;
  free_messages_ |= 1u << place;
  if (answer.on_signal) signal_semaphore(answer.on_signal);
}

void CRPCClient::send_trace_points() {
  if (has_host_trace_ || !channel_.has_space()) return;  // the host has not yet returned the last group
  auto& group = *reinterpret_cast<TraceGroup*>(trace_memory_.address());
  group.count = trace_points_.pop_group(group.points);
  if (!group.count) return;
  group.token = next_token(kTraceTokenIndex);
  group.id = CVRB_CMD_CH_SIGNPOST_NOTIFICATION_GROUP;
  has_host_trace_ = true;
  PostCmd(trace_memory_.address(), sizeof group);
}
