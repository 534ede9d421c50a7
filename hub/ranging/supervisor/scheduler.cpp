#include "hub/ranging/supervisor/scheduler.h"

#include <algorithm>
#include <utility>

#include "hub/ranging/jobs/job.h"
#include "hub/ranging/log.h"

namespace {
using SessionState = RhuneSchedulerTask::SessionState;
using DesiredState = RhuneSchedulerTask::DesiredState;

// The layout of the radio's command that starts a session, which depends on the session type: the size of the command,
// and the offsets of the start time and of its uncertainty.
struct EnableRangingCommandLayout {
  u32 session_type, size, start, uncertainty;  // `uncertainty` is 0 if the command has no such field
};
constexpr EnableRangingCommandLayout kEnableRangingCommandLayouts[] = {
    {kKeyBasedSession, 48, 40, 0},     {kPeerToPeerSession, 48, 26, 34},    {kSharedSession, 48, 26, 34},
    {kGeneralizedSession, 84, 56, 64}, {kGeneralizedNDSession, 84, 56, 64}, {kFiraSession, 74, 62, 70},
};

const char* name_of(RhuneTaskState state) {
  constexpr const char* kNames[] = {"Unspecified", "WaitingTrigger", "WaitingFW", "Running"};
  return kNames[static_cast<u32>(state)];
}
}  // namespace

// Returns a free task. If there is none, reuses one whose session has ended without a final event from the radio.
RhuneSchedulerTask* RhuneScheduler::find_free_task() {
  const auto has_ended = [](const RhuneSchedulerTask& task) {
    return !task.owner && !task.pending_command && task.session != SessionState::ranging;
  };
  auto task = std::ranges::find(tasks_, false, &RhuneSchedulerTask::is_taken);
  if (task == tasks_.end()) task = std::ranges::find_if(tasks_, has_ended);
  return task == tasks_.end() ? nullptr : &*task;
}

RhuneSchedulerTask* RhuneScheduler::createTask(const ServiceRequest& request, BEVRhuneJob& owner) {
  RhuneSchedulerTask* const task = find_free_task();
  if (!task) {
    RHUNE_ERROR("Error allocating task");
    return nullptr;
  }
  const u16 id = static_cast<u16>(task - tasks_.data());
  *task = {.is_taken = true,
           .owner = &owner,
           .id = id,
           .ticket = request.ticket,
           .session_type = request.session_type};
  static_assert(sizeof request.range_enable == sizeof task->range_enable);
  std::memcpy(task->range_enable.data(), &request.range_enable, sizeof request.range_enable);
  std::memcpy(&task->range_enable[sizeof(u32)], &id, sizeof id);
  return task;
}

IoStatus RhuneScheduler::runTask(RhuneSchedulerTask& task, u64 start, u32 uncertainty) {
  RHUNE_LOG("runTask(id:%d)(tkt:%d)(start:%llu)(uncert:%u)", task.id, task.ticket, to_long_long(start),
            uncertainty);
  if (task.state() != RhuneTaskState::waiting_for_trigger) {
    RHUNE_ERROR("Task (id:%d) not waiting trigger. State: %s", task.id, name_of(task.state()));
    return IoStatus::error;
  }
  const IoStatus status = _execTask(task, start, uncertainty);
  if (status != IoStatus::ok) RHUNE_ERROR("Error sending range enable command. Task id: %d", task.id);
  return status;
}

IoStatus RhuneScheduler::_execTask(RhuneSchedulerTask& task, u64 start, u32 uncertainty) {
  const auto layout = std::ranges::find(kEnableRangingCommandLayouts, task.session_type,
                                        &EnableRangingCommandLayout::session_type);
  auto command = task.range_enable;
  const u32 id = RhuneRadioMessageHeader::of(std::as_bytes(std::span(command))).id;
  if (layout == std::end(kEnableRangingCommandLayouts) || !enables_ranging(id)) {
    RHUNE_ERROR("Other mac modes not yet supported");
    return IoStatus::error;
  }
  task.start = start;
  std::memcpy(&command[layout->start], &start, sizeof start);
  if (layout->uncertainty) std::memcpy(&command[layout->uncertainty], &uncertainty, sizeof uncertainty);
  const IoStatus sent =
      radio_.send_if_allowed(std::as_bytes(std::span(command).first(layout->size)), "sendCommand");
  if (sent != IoStatus::ok) {
    report_error(RangingErrorDetail::none, static_cast<u32>(sent));
    return IoStatus::error;
  }
  task.target = DesiredState::ranging;
  task.pending_command = id;
  return IoStatus::ok;
}

void RhuneScheduler::report_error(RangingErrorDetail detail, s64 argument) {
  delegate_.reportError(
      {.status = RangingStatus::radio_service_not_responding, .detail = detail, .arguments = {argument}});
}

bool RhuneScheduler::stop(RhuneSchedulerTask& task) {
  const bool is_final = task.target == DesiredState::removal;
  if (radio_.sendRangeDisable(task.id, is_final) != IoStatus::ok) return false;
  task.pending_command = kDisableRanging;
  return true;
}

IoStatus RhuneScheduler::suspendTask(RhuneSchedulerTask& task) {
  RHUNE_DEBUG("Rhune Scheduler suspendTask");
  if (task.pending_command) {
    RHUNE_ERROR("_suspendTask,but task waiting for FW rsp.id:%d", task.id);
    return IoStatus::error;
  }
  if (!task.may_range()) {
    RHUNE_WARNING("_suspendTask,but task not running.id:%d", task.id);
    return IoStatus::ok;
  }
  const DesiredState before = std::exchange(task.target, DesiredState::none);
  if (stop(task)) return IoStatus::ok;
  task.target = before;
  report_error(RangingErrorDetail::suspend_not_sent, task.id);
  return IoStatus::error;
}

IoStatus RhuneScheduler::invalidateTask(RhuneSchedulerTask& task) {
  RHUNE_DEBUG("Rhune Scheduler invalidateTask");
  RHUNE_DEBUG("_invalidateTask, task id: %d", task.id);
  if (!task.is_taken) {
    RHUNE_ERROR("_invalidateTask: _task_list == nullptr");
    return IoStatus::error;
  }
  task.target = DesiredState::removal;
  if (task.pending_command) {
    RHUNE_WARNING("_invalidateTask,but task waiting for FW rsp.id:%d", task.id);
    return IoStatus::ok;
  }
  if (task.session == SessionState::none) {
    RHUNE_WARNING("No task list for task id %d", task.id);
    removeTask(task);
    return IoStatus::ok;
  }
  if (!task.may_range() || stop(task)) return IoStatus::ok;
  report_error(RangingErrorDetail::session_removal_not_sent, task.id);
  return IoStatus::error;
}

void RhuneScheduler::retry_to_end_sessions() {
  for (RhuneSchedulerTask& task : tasks_)
    if (task.is_stopping() && !task.pending_command && !stop(task)) return;
}

RhuneSchedulerTask* RhuneScheduler::find(const BEVRhuneJob& owner) {
  const auto found = std::ranges::find(tasks_, &owner, &RhuneSchedulerTask::owner);
  return found == tasks_.end() ? nullptr : &*found;
}

bool RhuneScheduler::has_session(const BEVRhuneJob& owner, const RhuneSchedulerTask* except) const {
  return std::ranges::any_of(tasks_, [&](const RhuneSchedulerTask& task) {
    return task.owner == &owner && &task != except && task.has_session();
  });
}

void RhuneScheduler::end_sessions_of(const BEVRhuneJob& owner) {
  while (RhuneSchedulerTask* const task = find(owner)) {
    task->owner = nullptr;
    ignore(invalidateTask(*task));
  }
}

RhuneSchedulerTask* RhuneScheduler::find(u32 session) {
  return session < kMaxTasks && tasks_[session].is_taken ? &tasks_[session] : nullptr;
}

bool RhuneScheduler::getTicketForSession(u16 session, u16& ticket) {
  const RhuneSchedulerTask* const task = find(session);
  if (task) ticket = task->ticket;
  return task;
}

IoStatus RhuneScheduler::complete_command(RhuneSchedulerTask& task, u32 command, u16 status) {
  if (task.pending_command != command) {
    RHUNE_ERROR("Got FW rsp for sess id: %d but not waiting for this id.", task.id);
    return IoStatus::error;
  }
  if (status) RHUNE_ERROR("FW error. code (0x%x) sess_id (%d)", status, task.id);
  if (task.only_awaits_answer()) {
    removeTask(task);
    return IoStatus::ok;
  }
  const bool is_start = task.is_starting();
  task.pending_command.reset();
  if (is_start && !status) {
    task.session = SessionState::ranging;
  } else if (is_start) {
    task.target = DesiredState::none;
    if (!task.owner) ignore(remove_rejected_task(task.id));  // the task has no job that could remove it
  } else {
    task.session = status ? SessionState::unknown : SessionState::ending;
  }
  if (status) return IoStatus::error;
  if (task.owner) {
    if (is_start)
      task.owner->onTaskRunning(task);
    else
      task.owner->onTaskStopped(task);
  }
  if (!task.is_stopping()) return IoStatus::ok;
  RHUNE_DEBUG("Handle invalidate requested while waiting FW rsp (id:%d)", task.id);
  return invalidateTask(task);
}

// Handles a command that will not be answered. If the answer to a start is missing, the session is considered to be
// active, so that it will be stopped.
void RhuneScheduler::on_command_dropped(u32 command, u32 session, CommandFailure failure) {
  RhuneSchedulerTask* const task = find(session);
  if (!task || task->pending_command != command) return;
  if (task->only_awaits_answer()) return removeTask(*task);
  if (failure == CommandFailure::radio_down) return remove_lost_task(*task);
  const bool is_start = task->is_starting();
  task->pending_command.reset();
  if (!is_start) return;
  if (failure == CommandFailure::no_response) task->session = SessionState::ranging;
  if (task->is_wanted()) task->target = DesiredState::none;
  if (task->owner)
    task->owner->onTaskStopped(*task);
  else if (task->session == SessionState::none)
    removeTask(*task);
}

// Called when the radio reports that a session is active. If the session should have ended, the command to end it was
// not sent or was refused, so it is sent again.
void RhuneScheduler::handle_active_session(RhuneSchedulerTask& task) {
  if (task.pending_command || task.is_wanted() || !task.may_range()) return;
  task.session = SessionState::ranging;
  stop(task);
}

IoStatus RhuneScheduler::cleanupCompletedTask(u32 session) {
  if (RhuneSchedulerTask* const task = find(session)) {
    const auto unanswered = task->pending_command;
    removeTask(*task);
    // A new session gets another number, so that the late answer is not taken for the answer to its start.
    if (unanswered)
      *task = {.is_taken = true, .id = static_cast<u16>(session), .pending_command = unanswered};
    return IoStatus::ok;
  }
  RHUNE_ERROR("cleanupCompletedTask but task id %d doesn't exist.", session);
  return IoStatus::error;
}

IoStatus RhuneScheduler::remove_rejected_task(u32 session) {
  const RhuneSchedulerTask* const task = find(session);
  return task && task->session != SessionState::none ? IoStatus::ok : cleanupCompletedTask(session);
}

void RhuneScheduler::resetAllTasks() {
  for (RhuneSchedulerTask& task : tasks_)
    if (task.is_taken) remove_lost_task(task);
}

void RhuneScheduler::remove_lost_task(RhuneSchedulerTask& task) {
  if (task.owner && task.has_session()) task.owner->on_session_lost(task);
  removeTask(task);
}

void RhuneScheduler::removeTask(RhuneSchedulerTask& task) {
  if (task.owner) task.owner->taskInvalidated(task);
  task = {};
}
