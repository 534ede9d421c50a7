// Manages the radio's sessions. A job executes a ranging request of the host, and uses a task to control its session on
// the radio; the task's number is the session's number there. The task has a pointer to its job. Jobs look up their
// tasks here instead of storing pointers, so that no pointer to a removed task remains. A task exists until the radio
// has released the session, even if the job has been removed.
//
//   createTask -> waiting_for_trigger -> runTask -> (radio) -> running -> suspendTask -> (radio) -> waiting_for_trigger
//                       invalidateTask, in any state -> (radio, if the session exists there) -> removed
//
// A task has two separate states: what the radio does with the session (`session`), and what the job has requested
// (`target`). The radio's messages and lost commands change `session`; jobs change `target`. If the radio continues to
// range although the job has ended the session, the command to stop it is sent again.
#pragma once
#include <array>
#include <optional>

#include "hub/ranging/supervisor/service_handle.h"

class BEVRhuneJob;

enum class RhuneTaskState : u8 { none, waiting_for_trigger, waiting_for_firmware, running };

struct RhuneSchedulerTask {
  enum class SessionState : u8 {
    none,
    ranging,
    ending,  // the radio has stopped the session, but may still send its last measurement and its final event
    unknown,  // the radio has refused to stop the session, which may have ended by itself before
  };
  enum class DesiredState : u8 { none, ranging, removal };

  bool is_taken = false;
  BEVRhuneJob* owner = nullptr;
  u16 id = 0;  // the number of the radio's session
  u16 ticket = 0;
  SessionState session = SessionState::none;
  DesiredState target = DesiredState::none;
  std::optional<u32> pending_command;  // the command that the radio has not answered yet
  u32 session_type = 0;
  u64 start = 0;  // start time in ticks of the radio
  std::array<u8, sizeof ServiceRequest::range_enable> range_enable{};

  RhuneTaskState state() const {
    if (!is_taken) return RhuneTaskState::none;
    if (pending_command) return RhuneTaskState::waiting_for_firmware;
    return session == SessionState::ranging ? RhuneTaskState::running : RhuneTaskState::waiting_for_trigger;
  }
  bool is_starting() const { return pending_command && *pending_command != kDisableRanging; }
  // Returns whether the radio has the session, or has been requested to start it.
  bool has_session() const { return session != SessionState::none || is_starting(); }
  bool is_wanted() const { return target == DesiredState::ranging; }  // not requested to stop
  bool is_stopping() const { return !is_wanted() && session == SessionState::ranging; }
  bool may_range() const { return session == SessionState::ranging || session == SessionState::unknown; }
  // Returns whether the session has ended before the radio has answered its last command.
  bool only_awaits_answer() const { return pending_command && !owner && target == DesiredState::none; }

  u64 peer_address() const {
    u64 address;
    std::memcpy(&address, &range_enable[40], sizeof address);
    return address;
  }
  // These functions are for the session types 22 and 23.
  void set_source_address(u64 address) { std::memcpy(&range_enable[68], &address, sizeof address); }
  void set_destination_address(u64 address) { std::memcpy(&range_enable[76], &address, sizeof address); }
  // This function is for the session types 17 and 20.
  void set_peer_address(u64 address) { std::memcpy(&range_enable[40], &address, sizeof address); }
};

class RhuneScheduler {
 public:
  static constexpr u32 kMaxTasks = 48;

  constexpr RhuneScheduler(RhuneServiceHandle& radio, RhuneSupervisorDelegate& delegate)
      : radio_(radio), delegate_(delegate) {}

  // The following functions are for jobs.
  bool has_free_task_slot() { return find_free_task(); }
  std::span<RhuneSchedulerTask> tasks() { return tasks_; }  // includes free tasks, which have no owner
  // Creates a task for a job. Returns null if all tasks are in use.
  RhuneSchedulerTask* createTask(const ServiceRequest& request, BEVRhuneJob& owner);
  // Starts the session. `start` and `uncertainty` are in ticks of the radio.
  IoStatus runTask(RhuneSchedulerTask& task, u64 start, u32 uncertainty);
  IoStatus suspendTask(RhuneSchedulerTask& task);
  IoStatus invalidateTask(RhuneSchedulerTask& task);
  RhuneTaskState getTaskState(const RhuneSchedulerTask& task) const { return task.state(); }
  RhuneSchedulerTask* find(const BEVRhuneJob& owner);  // returns the first task of the job
  // Returns whether the job has a session, or is starting one. Ignores the session of the task `except`.
  bool has_session(const BEVRhuneJob& owner, const RhuneSchedulerTask* except = nullptr) const;
  void end_sessions_of(const BEVRhuneJob& owner);  // ends all sessions of the job, without notifying it

  // The following functions handle the radio's messages.
  RhuneSchedulerTask* find(u32 session);
  bool getTicketForSession(u16 session, u16& ticket);  // returns false if there is no such session
  IoStatus complete_command(RhuneSchedulerTask& task, u32 command, u16 status);
  void on_command_dropped(u32 command, u32 session, CommandFailure failure);
  void handle_active_session(RhuneSchedulerTask& task);
  IoStatus cleanupCompletedTask(u32 session);
  // Removes the task of a session that the radio has refused to start. If the radio has not ended the previous session
  // with this number yet, the task remains until the radio's final event.
  IoStatus remove_rejected_task(u32 session);
  // Must be called when the radio has restarted, and therefore has no sessions any more.
  void resetAllTasks();

  // Ends the sessions that could not be ended before because the command queue was full.
  void retry_to_end_sessions();

 private:
  RhuneSchedulerTask* find_free_task();
  IoStatus _execTask(RhuneSchedulerTask& task, u64 start, u32 uncertainty);
  bool stop(RhuneSchedulerTask& task);
  void report_error(RangingErrorDetail detail, s64 argument);
  void removeTask(RhuneSchedulerTask& task);
  void remove_lost_task(RhuneSchedulerTask& task);  // for a task whose session, if any, the radio has lost

  RhuneServiceHandle& radio_;
  RhuneSupervisorDelegate& delegate_;
  std::array<RhuneSchedulerTask, kMaxTasks> tasks_{};
};
