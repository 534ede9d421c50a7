#include "neural/framework/host/controller.h"

#include <algorithm>

#include "neural/framework/tasks/task_pool.h"

CController::CController(const char* name, CObject* parent, int priority, bool waits_for_internal_command,
                         Channel& commands, Channel* output)
    : CObject(name, parent),
      priority_(priority),
      waits_for_internal_command_(waits_for_internal_command),
      commands_(commands),
      output_(output) {}
CController::~CController() { End(); }

void CController::Spawn(u64 stack_size, std::span<_ksq_semaphore* const> semaphores) {
  _ksq_semaphore* all[kMaxSemaphores] = {internal_, commanded_, answered_};
  ZQM_ASSERT(kOwnSemaphores + semaphores.size() <= kMaxSemaphores);
  std::ranges::copy(semaphores, all + kOwnSemaphores);
  commands_.set_listener(commanded_);
  if (output_) output_->set_listener(answered_);
  ignore(KSQ_semaphore_signal(commanded_));  // the host may already have sent commands
  spawn(name(), priority_, stack_size, std::span(all, kOwnSemaphores + semaphores.size()));
}

void CController::End() {
  commands_.set_listener(nullptr);
  if (output_) output_->set_listener(nullptr);
  end();
}

void CController::CmdInternal(u32 code) {
  if (!task()) return;
  internal_code_ = code;
  ignore(KSQ_semaphore_signal(internal_));
  wait_for_signal(internal_done_);
}

void CController::on_signal(_ksq_semaphore* semaphore) {
  if (semaphore == internal_) {
    const bool stops = internal_code_ == kStopCode;
    if (stops)
      end_after_current_work();
    else
      CmdInternalProcessor(internal_code_);
    ignore(KSQ_semaphore_signal(internal_done_));
    if (!stops && std::exchange(waits_for_internal_command_, false)) CmdProcess();
  } else if (semaphore == commanded_) {
    if (!waits_for_internal_command_) CmdProcess();
  } else {
    SignalProcessor(semaphore);
    ++processed_signals_;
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
  wait_for_signal(answered_);
  const auto answer = output_->receive();
  if (!answer) return -1;
  argument = answer->length;
  return 0;
}

void CController::Info(PrintFunction out) const {
  CObject::Info(out);
  if (!task()) return;
  CTaskPool::print_thread(out, task());
  const auto print_channel = [out](const char* format, const Channel* channel) {
    const CChannelManager* const manager = channel ? &channel->manager() : nullptr;
    out(format, static_cast<const void*>(manager), manager ? manager->name() : "NULL",
        std::size_t{channel ? channel->index() : 0});
  };
  print_channel("  chMan = %p, [%s], index = %zu\n", &commands_);
  print_channel("  chManT2H = %p, [%s], index = %zu\n", output_);
  out("  Semaphores =");
  for (const _ksq_semaphore* const each : signals()) out(" %#02lx", reinterpret_cast<unsigned long>(each));
  out("\n");
  out("  Processed commands = %zu\n", std::size_t{processed_commands_});
  out("  Processed signals = %zu\n", std::size_t{processed_signals_});
}
