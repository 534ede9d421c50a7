#include "neural/framework/host/controller.h"

#include <algorithm>

CController::CController(const char* name, CObject* parent, int priority, bool waits_for_internal_command,
                         Channel& commands, Channel* output)
    : CObject(name, parent),
      priority_(priority),
      waits_for_internal_command_(waits_for_internal_command),
      commands_(commands),
      output_(output) {}
CController::~CController() { End(); }

void CController::Spawn(u64 stack_size, std::span<_ksq_semaphore* const> semaphores) {
  _ksq_semaphore* const own[] = {internal_, commanded_, answered_};
  wait_list_.reset(new _ksq_semaphore*[std::size(own) + semaphores.size() + 1]);
  _ksq_semaphore** const end =
      std::ranges::copy(semaphores, std::ranges::copy(own, wait_list_.get()).out).out;
  *end = nullptr;
  for (_ksq_semaphore* const semaphore : std::span(wait_list_.get(), end))
    ignore(KSQ_semaphore_try(semaphore));
  commands_.notify(commanded_);
  if (output_) output_->notify(answered_);
  ignore(KSQ_semaphore_signal(commanded_));  // the host may have been faster
  task_ =
      CTaskPool::instance->Spawn(name(), static_cast<u64>(priority_), stack_size, TaskWrapper, this, true);
  ZQM_ASSERT(task_);
}

void CController::End() {
  if (!task_) return;
  commands_.notify(nullptr);
  if (output_) output_->notify(nullptr);
  CmdInternal(kStop);
  task_ = nullptr;
}

void CController::TaskWrapper() {
  static_cast<CController*>(CTaskPool::instance->InqTaskArg(nullptr))->Task();
  CTaskPool::instance->Terminate(nullptr);
}

void CController::CmdInternal(u32 code) {
  internal_code_ = code;
  ignore(KSQ_semaphore_signal(internal_));
  while (KSQ_ST_IS_ERROR(KSQ_semaphore_wait(internal_done_))) {
  }
}

bool CController::execute_internal() {
  const bool goes_on = internal_code_ != kStop;
  if (goes_on) CmdInternalProcessor(internal_code_);
  ignore(KSQ_semaphore_signal(internal_done_));  // with the last one, the controller may be gone
  return goes_on;
}

void CController::Task() {
  if (waits_for_internal_command_) {
    while (KSQ_ST_IS_ERROR(KSQ_semaphore_wait(internal_))) {
    }
    if (!execute_internal()) return;
  }
  for (;;) {
    _ksq_semaphore* signalled = nullptr;
    if (KSQ_ST_IS_ERROR(KSQ_semaphore_wait_multiple(&signalled, wait_list_.get()))) continue;
    if (signalled == internal_) {
      if (!execute_internal()) return;
    } else if (signalled == commanded_) {
      CmdProcess();
    } else {
      SignalProcessor(signalled);
      ++processed_signals_;
    }
  }
}

void CController::CmdProcess() {
  while (const auto command = commands_.receive()) {
    ++processed_commands_;
    u64 reply = command->argument;
    const int status = CmdProcessor(
        *command, HostMemory(command->address, std::max(command->length, command->argument)), reply);
    if (status == 0 && reply) Post(command->address, reply);
    CmdProcessed();
  }
}

int CController::Post(u64 address, u64 length) { return commands_.send({address, length, 0}) ? 0 : -1; }

int CController::PostCmdSynchronous(u64 address, u64 length, u64& argument) {
  if (!output_) return -1;
  ignore(KSQ_semaphore_try(answered_));
  if (!output_->send({address, length, argument})) return -1;
  while (KSQ_ST_IS_ERROR(KSQ_semaphore_wait(answered_))) {
  }
  const auto answer = output_->receive();
  if (!answer) return -1;
  argument = answer->length;
  return 0;
}

void CController::Info(Outputter out) const {
  CObject::Info(out);
  if (!task_) return;
  CTaskPool::tell_thread(out, task_);
  const auto tell = [out](const char* format, const Channel* channel) {
    const CChannelManager* const manager = channel ? &channel->manager() : nullptr;
    out(format, static_cast<const void*>(manager), manager ? manager->name() : "NULL",
        std::size_t{channel ? channel->index() : 0});
  };
  tell("  chMan = %p, [%s], index = %zu\n", &commands_);
  tell("  chManT2H = %p, [%s], index = %zu\n", output_);
  out("  Semaphores =");
  for (u32 i = 0; wait_list_[i]; ++i) out(" %#02lx", reinterpret_cast<unsigned long>(wait_list_[i]));
  out("\n");
  out("  Processed commands = %zu\n", std::size_t{processed_commands_});
  out("  Processed signals = %zu\n", std::size_t{processed_signals_});
}
