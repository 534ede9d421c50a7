#include "neural/framework/tasks/io_object.h"

#include "kernel/assert.h"
#include "kernel/core/interrupts.h"
#include "neural/framework/buffers/buffer.h"
#include "neural/framework/tasks/task_pool.h"

// A copy of a command whose sender may stop waiting before the acknowledgement. The last user deletes it.
struct CIOObject::CommandCopy : sCIOObjectCmd {
  CommandCopy(const sCIOObjectCmd& command, u8 users) : sCIOObjectCmd(command) { references = users; }
  void release() {
    bool is_last;
    {
      const UnmeasuredInterruptGuard alone;
      is_last = --references == 0;
    }
    if (is_last) delete this;
  }
  _ksq_semaphore answered;
};

CIOObject::CIOObject(const char* name, CObject* parent, int priority, u64 max_inputs, u64 max_outputs,
                     u64 max_buffer_pools)
    : CObject(name, parent),
      priority_(priority),
      max_inputs_(max_inputs),
      max_outputs_(max_outputs),
      max_pools_(max_buffer_pools),
      inputs_(new Input[max_inputs]),
      outputs_(new CPipe*[max_outputs]()),
      pools_(new CBufferPool*[max_buffer_pools]()) {
  constexpr u32 kMailboxDepth = 32;
  KSQ_require(os_mailbox_queue_init(mailbox_, kMailboxDepth));
  ignore(os_mailbox_defsema(mailbox_, commanded_));
}
CIOObject::~CIOObject() { End(); }

void CIOObject::Spawn(u64 stack_size, std::initializer_list<_ksq_semaphore*> semaphores) {
  const u64 count = 1 + semaphores.size() + max_inputs_;
  const std::unique_ptr<_ksq_semaphore*[]> signals(new _ksq_semaphore*[count]);
  signals[0] = commanded_;
  _ksq_semaphore** next = std::copy(semaphores.begin(), semaphores.end(), &signals[1]);
  for (u64 i = 0; i < max_inputs_; ++i) *next++ = inputs_[i].signal;
  spawn(name(), priority_, stack_size, std::span(signals.get(), count));
}

void CIOObject::End() {
  if (!task()) return;
  send(kEnd);
  end();
}

void CIOObject::on_signal(_ksq_semaphore* semaphore) {
  if (semaphore == commanded_) return CmdProcess();
  for (u64 i = 0; i < max_inputs_; ++i)
    if (inputs_[i].signal == semaphore) return receive_from_input(i);
  if (state_ == State::stopped) return;
  SignalProcessor(semaphore);
  ++counts_.signals;
}

void CIOObject::receive_from_input(u64 index) {
  Input& input = inputs_[index];
  if (!input.pipe) return;
  if (is_stopped() || !input.is_enabled) return InputPipeDrop(*input.pipe);
  zqmMsg message;
  if (input.pipe->Pend(&message, 0) != 0) return;
  ++counts_.messages;
  switch (message.kind) {
    case zqmMsg::kData: ++counts_.data; return DataProcessor(index, message.length, message.payload);
    case zqmMsg::kCommand: {
      u64 code;
      std::memcpy(&code, message.payload, sizeof code);
      ++counts_.commands;
      CmdProcessor(static_cast<u32>(code), message.length - sizeof code, 0, message.payload + sizeof code);
      return;
    }
    case zqmMsg::kBuffers:
      counts_.buffers += message.buffers().count;
      return BufferProcessor(index, {message.buffers().references, message.buffers().count});
  }
}

void CIOObject::InputPipeDrop(CPipe& pipe) {
  zqmMsg message;
  while (pipe.Pend(&message, 0) == 0) {
    ++counts_.dropped_messages;
    if (message.kind != zqmMsg::kBuffers) continue;
    for (u64 i = 0; i < message.buffers().count; ++i) {
      CBuffer* const buffer = message.buffers().references[i];
      if (!buffer) continue;
      buffer->release(false, 0);
      ++counts_.dropped_buffers;
    }
  }
}

void CIOObject::CmdProcess() {
  is_processing_ = true;
  MailboxRecord* record = nullptr;
  if (os_mailbox_queue_receivew(mailbox_, &record) == KSQ_ST_OK) {
    current_ = static_cast<sCIOObjectCmd*>(record);
    log_[commands_processed_++ % kLoggedCommandCount] = current_->code;
    execute(*current_);
    if (current_) acknowledge(*std::exchange(current_, nullptr));
  }
  is_processing_ = false;
}

void CIOObject::execute(sCIOObjectCmd& command) {
  const Binding& binding = command.as<Binding>();
  const ChannelInputs& channel = command.as<ChannelInputs>();
  switch (static_cast<s32>(command.code)) {
    case kEnd:
      for (u64 i = 0; i < max_inputs_; ++i) Sources(i, nullptr);
      if (deferred_) CmdAcknowledge();  // no other code acknowledges the deferred command
      return;
    case kTearDown: return TearDownExecute();
    case kSetup: return SetupExecute();
    case kStart:
      if (std::exchange(state_, State::running) != State::running) Started();
      return;
    case kStop: return stop();
    case kBindInput: Sources(binding.index, static_cast<CPipe*>(binding.to)); return;
    case kBindBufferPool: BufferPool(binding.index, static_cast<CBufferPool*>(binding.to)); return;
    case kBindOutput: Consumers(binding.index, static_cast<CPipe*>(binding.to)); return;
    case kStartChannel:
      enable_inputs(channel.first_input, channel.inputs, true);
      return ChannelStarted(channel.channel);
    case kStopChannel:
      enable_inputs(channel.first_input, channel.inputs, false);
      return ChannelStopped(channel.channel);
    default:
      CmdProcessor(command.code, command.length, command.acknowledged ? sCIOObjectCmd::kPayloadSize : 0,
                   command.payload);
  }
}

void CIOObject::stop() {
  if (is_stopped()) return;
  state_ = State::stopped;
  Stopped();
  if (deferred_) state_ = State::stopping;
}

void CIOObject::CmdDeferringRequest() {
  if (!current_ || !current_->acknowledged) return;
  ZQM_ASSERT(!deferred_);
  deferred_ = std::exchange(current_, nullptr);
}

void CIOObject::CmdAcknowledge() {
  if (state_ == State::stopping) state_ = State::stopped;
  sCIOObjectCmd*& command = deferred_ ? deferred_ : current_;
  if (command) acknowledge(*std::exchange(command, nullptr));
}

void CIOObject::acknowledge(sCIOObjectCmd& command) {
  // A command that is not a copy may be destroyed by its sender as soon as it is acknowledged.
  const bool is_copy = command.references;
  ignore(os_mailbox_ack(&command));
  if (is_copy) static_cast<CommandCopy&>(command).release();
}

int CIOObject::Cmd(sCIOObjectCmd* command, _ksq_semaphore* acknowledged) {
  warn_about_second_sender();
  command->sequence = next_sequence();
  return os_mailbox_queue_sendw(mailbox_, command, acknowledged) == KSQ_ST_OK ? 0 : -1;
}

int CIOObject::Cmd(sCIOObjectCmd* command, int milliseconds) {
  if (milliseconds < 0) {
    _ksq_semaphore acknowledged;
    return Cmd(command, &acknowledged);
  }
  warn_about_second_sender();
  command->sequence = next_sequence();
  if (milliseconds == 0) {
    auto* const copy = new CommandCopy(*command, 1);
    if (os_mailbox_queue_send(mailbox_, copy, nullptr) == KSQ_ST_OK) return 0;
    delete copy;
    return -1;
  }
  auto* const copy = new CommandCopy(*command, 2);
  const s64 microseconds = s64{milliseconds} * 1000;
  const u64 end = _ksq_timebase_now() + _ksq_timer_us_to_ticks(static_cast<u64>(microseconds));
  if (KSQ_ST_IS_ERROR(os_mailbox_queue_addt(mailbox_, copy, microseconds, &copy->answered))) {
    delete copy;
    return -1;
  }
  const u64 now = _ksq_timebase_now();
  const u64 left = now < end ? _ksq_timer_ticks_to_us(end - now) : 0;
  const bool is_answered = KSQ_semaphore_wait_timeout(&copy->answered, static_cast<s64>(left)) == KSQ_ST_OK;
  if (is_answered) std::memcpy(command->payload, copy->payload, sizeof command->payload);
  copy->release();
  return is_answered ? 0 : -1;
}

// Warns once if several tasks send commands. The commands are executed one after the other, but in no defined order.
void CIOObject::warn_about_second_sender() {
  _ksq_thread* const sender = _ksq_thread_get_current_thread_pointer();
  if (!first_sender_) first_sender_ = sender;
  if (first_sender_ == sender || std::exchange(has_warned_, true)) return;
  const auto label = [](_ksq_thread* task) {
    const char* const text = CTaskPool::instance->AbsoluteLabelGet(task);
    return text ? text : "";
  };
  CLogger::Print(
      "\x1B[31m\">>>>>>> Tasks sending cmd to CIOObject %s task1 name %s task2 name %s\"\x1B[39m\n", name(),
      label(first_sender_), label(sender));
}

int CIOObject::CmdProcessor(u32, u64, u64, void*) { return 0; }
void CIOObject::DataProcessor(u64, u64, void*) {}
int CIOObject::SignalProcessor(_ksq_semaphore*) { return 0; }
void CIOObject::BufferProcessor(u64, std::span<CBuffer* const> buffers) {
  for (CBuffer* const buffer : buffers)
    if (buffer) buffer->release(false, 0);
}

void CIOObject::enable_inputs(u64 first, u64 count, bool on) {
  for (u64 i = first; i < std::min(first + count, max_inputs_); ++i) inputs_[i].is_enabled = on;
}

int CIOObject::Sources(u64 index, CPipe* pipe) {
  if (index >= max_inputs_) return -1;
  Input& input = inputs_[index];
  if (CPipe* const old = std::exchange(input.pipe, nullptr)) {
    // Makes room in the pipe: a task that waits for room holds the pipe's lock, which the next calls need.
    InputPipeDrop(*old);
    old->AttachFilter(nullptr);
    old->AttachSemaphore(nullptr);
    ignore(KSQ_semaphore_try(input.signal));
    InputPipeDrop(*old);
  }
  input.pipe = pipe;
  if (pipe) {
    pipe->AttachSemaphore(input.signal);
    pipe->AttachFilter(this);
  }
  return 0;
}
int CIOObject::Consumers(u64 index, CPipe* pipe) {
  if (index >= max_outputs_) return -1;
  outputs_[index] = pipe;
  return 0;
}
int CIOObject::BufferPool(u64 index, CBufferPool* pool) {
  if (index >= max_pools_) return -1;
  pools_[index] = pool;
  return 0;
}
