#include "neural/engine/control/controller.h"

#include <algorithm>

#include "neural/engine/hardware/configuration_driver.h"
#include "neural/engine/hardware/identification.h"
#include "neural/framework/reports/time_code.h"

namespace {
constexpr int kCommandPriority = 20;
constexpr u64 kCommandMemorySize = sizeof(CommandHeader) + sizeof(ProcedureCall);

enum InternalCommand : u32 { kSetup, kTearDown };
}  // namespace

constexpr sCFSMElem CQTXController::fsmMain[] = {
    fsm::table(),

    fsm::state(kOff),
    fsm::transition<&CQTXController::PowerOnEvent>(kPowerOn, kReady),

    fsm::state(kReady),
    fsm::transition(kReset, kReady),
    fsm::transition(kStop, kReady),
    fsm::transition(kStart, kStarted),
    fsm::transition<&CQTXController::PowerOffEvent>(kPowerOff, kOff),

    fsm::state(kStarted),
    fsm::transition(kStart, kStarted),
    fsm::transition(kStop, kStarted),
    fsm::transition<&CQTXController::PowerOffEvent>(kPowerOff, kOff),

    fsm::end(),
};

CQTXController::CQTXController(CPlatformEnvironment& environment)
    : CController("QTX", CRoot::Instance(), kCommandPriority, true, environment.channels[kCommandChannel]),
      environment_(environment),
      command_memory_(environment.shared_memory, kCommandMemorySize, "CCMD"),
      fsm(environment.state_machines.Create(fsmMain, NameAppend("FSM"), this, kOff, 32)),
      profiler_("TimeProfiler", this, 256, IspTimeCodeGet, IspTimestampFrequency, ClockToMicroSecondConvert),
      power_(CPowerControlService::Create(ChipIDGet(), ChipRevGet(), this)),
      files_("DebugUtil", nullptr, environment.shared_memory),
      debug_events_(environment.shared_memory),
      programs_(environment),
      calls_(&programs_) {
  ZQM_ASSERT_TEXT(fsm, "fsm != 0");
  CConfigDrv::Instance();  // creates the driver, so that the host's debugger can find it
  profiler_.ProfilingBegin();
  environment.SuspendHookSet(suspendWrapper, this);
  constexpr u32 kTraceArgument = 48, kTraceRecords = 1024;
  if (u32 wanted; environment.BootArg(kTraceArgument, &wanted) == 0 && wanted & 1)
    trace_buffer_.emplace("QTXTraceBuffer", nullptr, environment.shared_memory, kTraceRecords);
  programs_.loadProgram();
  std::array<_ksq_semaphore*, kStreamCount> signals;
  for (u32 i = 0; i < kStreamCount; ++i) signals[i] = streams_[i].emplace(i, *this).notificationSema();
  constexpr u64 kStackSize = 1024;
  Spawn(kStackSize, signals);
  CmdInternal(kSetup);
}
CQTXController::~CQTXController() {
  environment_.SuspendHookSet(nullptr, nullptr);
  CmdInternal(kTearDown);
  End();
  environment_.state_machines.Delete(fsm);
}

void CQTXController::CmdInternalProcessor(u32 code) {
  ZQM_ASSERT_TEXT(code <= kTearDown, "0");
  post(code == kSetup ? kPowerOn : kPowerOff);
}

// Resets the drivers' state after the firmware was suspended, since the engine has lost its power, too.
void CQTXController::suspendWrapper(void* controller, u32 phase) {
  constexpr u32 kAwake = 1;
  if (phase != kAwake) return;
  static_cast<CQTXController*>(controller)->power_->Reset();
  CQtxEngineExeLoop::mInstance->Reset();
}

int CQTXController::PowerOnEvent() {
  profiler_.Profiling("POWER_ON");
  Print("[%s] POWERON (this=%p)\n", name(), static_cast<const void*>(this));
  constexpr int kMoreUrgent = 16;
  constexpr u32 kPoolsPerStream = 20;
  lent_buffers_.emplace(NameAppend("PoolMan"), this, kCommandPriority - kMoreUrgent,
                        environment_.channels[kBuffersToFirmwareChannel],
                        environment_.channels[kBuffersToHostChannel], environment_.shared_memory,
                        kStreamCount * kPoolsPerStream, false);
  profiler_.Profiling("DYNPOOL_CREATED");
  Print("[%s] CTRL READY\n", name());
  profiler_.Profiling("CTRL_READY");
  CRPCClient::instance->TracePost2Host(kControllerTrace, 0);
  return 0;
}
int CQTXController::PowerOffEvent() {
  lent_buffers_.reset();
  return 0;
}

Acknowledgement CQTXController::post(Event event) {
  state_answer_ = kFailed;
  CFSM::PostCallback(fsm, event, CmdQuickCallback);
  return state_answer_;
}

void CQTXController::CmdQuickCallback(void* controller, int status) {
  auto& answer = static_cast<CQTXController*>(controller)->state_answer_;
  switch (status) {
    case kTransitionDone: answer = kDone; break;
    case kNoTransition: answer = kRefused; break;
    default: answer = kFailed; break;
  }
}

int CQTXController::CmdProcessor(const Message& message, const HostMemory& buffer, u64& reply) {
  const u64 room = std::exchange(reply, 0);
  current_ = {0, message.address, message.length, 0};
  if (buffer.size() < sizeof(CommandHeader)) return -1;
  auto header = buffer.read<CommandHeader>();
  current_.id = header.id;
  current_.reply_size = room;
  log_[commands_++ % log_.size()] = {header.id, kStreamCount};

  const Command* const command = find_command(header.id);
  if (is_ignored_command(header.id)) {
    log_command("[%s] CMD = %#04x [%s] : Dummy return success\n");
    header.acknowledgement = kRefused;
  } else {
    if (!command || !(command->options & kLoggedByHandler)) log_command("[%s] CMD = %#04x [%s]\n");
    header.acknowledgement = command ? answer(*command, buffer) : kDone;
    log_command("[%s]  CMD = %#04x [%s] ack %d\n", header.acknowledgement);
  }
  buffer.write(header);
  if (command && command->options & kExactReplyLength)
    current_.reply_size = std::min(room, sizeof header + command->size);
  return 0;
}

void CQTXController::CmdProcessed() {
  Post(current_.address, current_.reply_size);
  if (const auto work = std::exchange(after_reply_, nullptr)) (this->*work)();
}

Acknowledgement CQTXController::answer(const Command& command, const HostMemory& buffer) {
  constexpr u64 kHeader = sizeof(CommandHeader);
  const u64 size = command.size, min_size = kHeader + command.min_size;
  // If the host may send any length, the reply has the same length: other data of the host may follow the record.
  const u64 reply_size = command.min_size ? kHeader + size : current_.length;
  const bool has_reply_record = command.writes || command.options & kExactReplyLength;
  if ((command.reads && current_.length < min_size) ||
      (has_reply_record && current_.reply_size < reply_size) ||
      (command.options & kExactLength && current_.length != kHeader + size)) {
    ZQM_MESSAGE("%s: wrong insize %zu or outsize %zu", CmdStringGet(command.id), std::size_t{current_.length},
                std::size_t{current_.reply_size});
    return kFailed;
  }
  buffer.read(kHeader, record_, size);  // also reads the fields for the reply, which the host need not send
  const Acknowledgement result = command.answer(this, record_);
  if (command.writes) buffer.write(kHeader, record_, std::min(size, reply_size - kHeader));
  return result;
}

void CQTXController::Print(const char* format, ...) const {
  if (!prints_) return;
  constexpr u32 kTraceLevel = 255;
  std::va_list arguments, again;
  va_start(arguments, format);
  va_copy(again, arguments);
  CLogger::VPrint(format, arguments);
  if (CTraceBuffer::instance) CTraceBuffer::instance->addItemV(kTraceLevel, format, again);
  va_end(again);
  va_end(arguments);
}

int CQTXController::SignalProcessor(_ksq_semaphore* semaphore) {
  for (auto& stream : streams_) {
    if (stream->notificationSema() != semaphore) continue;
    zqmMsg notification;
    ZQM_ASSERT_TEXT(stream->notifications().Pend(&notification, 0) == 0, "rc == 0");
    return NotificationProcessor(stream->index(), notification);
  }
  return -1;
}

// No notification is defined yet, so each one ends in a failed assertion. The first checks only make the reported
// reason more precise.
int CQTXController::NotificationProcessor(u64, const zqmMsg& notification) {
  constexpr u32 NOTIFICATION_TOT = 3;
  u32 id;
  std::memcpy(&id, notification.payload, sizeof id);
  ZQM_ASSERT_TEXT(notification.kind == zqmMsg::kData, "((pMsg)->hdr.data0 & 0xFF000000) == 0x01000000");
  ZQM_ASSERT_TEXT(id < NOTIFICATION_TOT, "pNotificationMsg->id < NOTIFICATION_TOT");
  zqm_assertion_failed(__FILE_NAME__, __LINE__, "0");
}

void CQTXController::Info(PrintFunction out) const {
  CController::Info(out);
  out("  Streams = %d\n", kStreamCount);
  out("  Controller = %p\n", nullptr);
  out("  Command log [Last issued first]:\n");
  if (!commands_) out("    No commands issued so far.\n");
  const u32 shown = std::min<u32>(commands_, log_.size());
  for (u32 number = commands_ - 1; number != commands_ - 1 - shown; --number) {
    const auto& [id, stream] = log_[number % log_.size()];
    if (stream == kStreamCount)
      out("    [%08d] ->        %#08x [%s]\n", number, id, CmdStringGet(id));
    else
      out("    [%08d] -> [CH %u] %#08x [%s]\n", number, static_cast<u32>(stream), id, CmdStringGet(id));
  }
}
