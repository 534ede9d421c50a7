#include "hub/ranging/supervisor/scheduler.h"

#include <algorithm>
#include <utility>

#include "hub/ranging/jobs/job.h"
#include "hub/ranging/log.h"

namespace {
using enum RhuneTaskState;

// Where the radio wants to read when a session starts; its command ends behind that or goes on to `size`.
struct RangeEnableLayout {
  u32 session_type, size, start, uncertainty;  // uncertainty 0: none
};
constexpr RangeEnableLayout kLayouts[] = {
    {16, 48, 40, 0}, {17, 48, 26, 34}, {20, 48, 26, 34}, {22, 84, 56, 64}, {23, 84, 56, 64}, {24, 74, 62, 70},
};

const char* name_of(RhuneTaskState state) {
  constexpr const char* kNames[] = {"Unspecified", "Invalid",  "WaitingTrigger",
                                    "WaitingFW",   "Runnable", "Running"};
  return kNames[static_cast<u32>(state)];
}
}  // namespace

bool RhuneScheduler::has_room() const {
  return std::ranges::find(tasks_, none, &RhuneSchedulerTask::state) != tasks_.end();
}

RhuneSchedulerTask* RhuneScheduler::createTask(const ServiceRequest& request, BEVRhuneJob& owner) {
  const auto free = std::ranges::find(tasks_, none, &RhuneSchedulerTask::state);
  if (free == tasks_.end()) {
    RHUNE_ERROR("Error allocating task");
    return nullptr;
  }
  const u16 id = static_cast<u16>(free - tasks_.begin());
  *free = {.owner = &owner,
           .id = id,
           .ticket = request.ticket,
           .state = waiting_trigger,
           .session_type = request.session_type};
  static_assert(sizeof request.range_enable == sizeof free->range_enable);
  std::memcpy(free->range_enable.data(), &request.range_enable, sizeof request.range_enable);
  std::memcpy(&free->range_enable[sizeof(u32)], &id, sizeof id);
  return &*free;
}

IoStatus RhuneScheduler::runTask(RhuneSchedulerTask& task, u64 start, u32 uncertainty) {
  RHUNE_LOG("runTask(id:%d)(tkt:%d)(start:%llu)(uncert:%u)", task.id, task.ticket, llu(start), uncertainty);
  if (task.state != waiting_trigger) {
    RHUNE_ERROR("Task (id:%d) not waiting trigger. State: %s", task.id, name_of(task.state));
    return IoStatus::error;
  }
  const IoStatus status = _execTask(task, start, uncertainty);
  if (status != IoStatus::ok) RHUNE_ERROR("Error sending range enable command. Task id: %d", task.id);
  return status;
}

IoStatus RhuneScheduler::_execTask(RhuneSchedulerTask& task, u64 start, u32 uncertainty) {
  const auto layout = std::ranges::find(kLayouts, task.session_type, &RangeEnableLayout::session_type);
  if (layout == std::end(kLayouts)) {
    RHUNE_ERROR("Other mac modes not yet supported");
    return IoStatus::error;
  }
  task.start = start;
  auto command = task.range_enable;
  std::memcpy(&command[layout->start], &start, sizeof start);
  if (layout->uncertainty) std::memcpy(&command[layout->uncertainty], &uncertainty, sizeof uncertainty);
  const IoStatus sent =
      radio_.sendIfAllowed(std::as_bytes(std::span(command).first(layout->size)), "sendCommand");
  return await(
      task, running, sent,
      {.status = RangingStatus::radio_service_not_responding, .arguments = {static_cast<u32>(sent)}});
}

// A command that could not be sent changes nothing, so that it can be tried again.
IoStatus RhuneScheduler::await(RhuneSchedulerTask& task, RhuneTaskState next, IoStatus sent,
                               RhuneErrorRecord error) {
  if (sent != IoStatus::ok) {
    delegate_.reportError(error);
    return IoStatus::error;
  }
  task.state = waiting_firmware;
  task.next_state = next;
  return IoStatus::ok;
}

IoStatus RhuneScheduler::suspendTask(RhuneSchedulerTask& task) {
  RHUNE_DEBUG("Rhune Scheduler suspendTask");
  if (task.state == waiting_firmware) {
    RHUNE_ERROR("_suspendTask,but task waiting for FW rsp.id:%d", task.id);
    return IoStatus::error;
  }
  if (task.state != running) {
    RHUNE_WARNING("_suspendTask,but task not running.id:%d", task.id);
    return IoStatus::ok;
  }
  return await(task, waiting_trigger, radio_.sendRangeDisable(task.id, false),
               {.status = RangingStatus::radio_service_not_responding,
                .detail = RangingDetail::suspend_not_sent,
                .arguments = {task.id}});
}

IoStatus RhuneScheduler::invalidateTask(RhuneSchedulerTask& task) {
  RHUNE_DEBUG("Rhune Scheduler invalidateTask");
  RHUNE_DEBUG("_invalidateTask, task id: %d", task.id);
  if (task.state == waiting_firmware) {
    RHUNE_WARNING("_invalidateTask,but task waiting for FW rsp.id:%d", task.id);
    task.is_unwanted = true;
    return IoStatus::ok;
  }
  if (task.state == none) {
    RHUNE_ERROR("_invalidateTask: _task_list == nullptr");
    return IoStatus::error;
  }
  if (task.state != running) {  // the radio has nothing to end
    RHUNE_WARNING("No task list for task id %d", task.id);
    removeTask(task);
    return IoStatus::ok;
  }
  const IoStatus status = await(task, invalid, radio_.sendRangeDisable(task.id, true),
                                {.status = RangingStatus::radio_service_not_responding,
                                 .detail = RangingDetail::removal_not_sent,
                                 .arguments = {task.id}});
  task.is_unwanted = status != IoStatus::ok;
  return status;
}

// Nobody else would end a session whose job is gone.
void RhuneScheduler::endUnwanted() {
  for (RhuneSchedulerTask& task : tasks_) {
    if (task.state != running || !task.is_unwanted) continue;
    if (radio_.sendRangeDisable(task.id, true) != IoStatus::ok) return;
    task.is_unwanted = false;
    task.state = waiting_firmware;
    task.next_state = invalid;
  }
}

RhuneSchedulerTask* RhuneScheduler::find(const BEVRhuneJob& owner) {
  const auto found = std::ranges::find(tasks_, &owner, &RhuneSchedulerTask::owner);
  return found == tasks_.end() ? nullptr : &*found;
}

void RhuneScheduler::abandon(const BEVRhuneJob& owner) {
  while (RhuneSchedulerTask* const task = find(owner)) {
    task->owner = nullptr;
    ignore(invalidateTask(*task));
  }
}

RhuneSchedulerTask* RhuneScheduler::find(u32 session) {
  return session < kTasks && tasks_[session].state != none ? &tasks_[session] : nullptr;
}

bool RhuneScheduler::getTicketForSession(u16 session, u16& ticket) {
  const RhuneSchedulerTask* const task = find(session);
  if (task) ticket = task->ticket;
  return task;
}

IoStatus RhuneScheduler::completeCommand(RhuneSchedulerTask& task, u16 status) {
  if (task.state != waiting_firmware) {
    RHUNE_ERROR("Got FW rsp for sess id: %d but not waiting for this id.", task.id);
    return IoStatus::error;
  }
  if (status) RHUNE_ERROR("FW error. code (0x%x) sess_id (%d)", status, task.id);
  task.state = status ? invalid : task.next_state;
  const bool is_unwanted = std::exchange(task.is_unwanted, false);
  if (is_unwanted) RHUNE_DEBUG("Handle invalidate requested while waiting FW rsp (id:%d)", task.id);
  if (!status && task.owner)
    task.state == running ? task.owner->onTaskRunning(task) : task.owner->onTaskStopped(task);
  if (status) {
    if (!task.owner) removeTask(task);  // nobody else will
    return IoStatus::error;
  }
  return is_unwanted ? invalidateTask(task) : IoStatus::ok;
}

// The radio still believes what it did before, so what was to end a session is said again. One that is down has none.
void RhuneScheduler::commandDropped(u32 id, u32 session, bool is_radio_down) {
  RhuneSchedulerTask* const task = find(session);
  const bool is_start = is_range_enable(id);
  if (!task || task->state != waiting_firmware || (!is_start && id != kRangeDisable)) return;
  if (is_radio_down) return removeTask(*task);
  const bool is_unwanted = std::exchange(task->is_unwanted, false) || task->next_state == invalid;
  task->state = is_start ? waiting_trigger : running;
  if (is_unwanted)
    ignore(invalidateTask(*task));
  else if (!is_start)
    ignore(suspendTask(*task));
}

IoStatus RhuneScheduler::cleanupCompletedTask(u32 session) {
  if (RhuneSchedulerTask* const task = find(session)) {
    removeTask(*task);
    return IoStatus::ok;
  }
  RHUNE_ERROR("cleanupCompletedTask but task id %d doesn't exist.", session);
  return IoStatus::error;
}

void RhuneScheduler::resetAllTasks() {
  for (RhuneSchedulerTask& task : tasks_)
    if (task.state != none) removeTask(task);
}

void RhuneScheduler::removeTask(RhuneSchedulerTask& task) {
  if (task.owner) task.owner->taskInvalidated(task);
  task = {};
}
