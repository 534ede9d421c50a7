// The radio's sessions. A task is one of them, and its number is the radio's name for it. It knows the job that it belongs
// to, and jobs ask here for their tasks, so nobody keeps one that is gone. A task outlives its job until the radio has
// let go of the session.
//
//   createTask -> waiting_trigger -> runTask -> (radio) -> running -> suspendTask -> (radio) -> waiting_trigger
//                       invalidateTask, from wherever it is -> (radio, if it knows the session) -> gone
#pragma once
#include <array>

#include "hub/ranging/supervisor/service_handle.h"

class BEVRhuneJob;

enum class RhuneTaskState : u8 { none, invalid, waiting_trigger, waiting_firmware, running = 5 };

struct RhuneSchedulerTask {
  BEVRhuneJob* owner = nullptr;
  u16 id = 0;  // the radio's session
  u16 ticket = 0;
  RhuneTaskState state = RhuneTaskState::none;
  RhuneTaskState next_state = RhuneTaskState::none;  // when the radio has agreed
  bool is_unwanted = false;                          // to be invalidated as soon as the radio can be told
  u32 session_type = 0;
  u64 start = 0;  // radio ticks, when it was run
  std::array<u8, sizeof ServiceRequest::range_enable> range_enable{};

  u64 peer() const {
    u64 address;
    std::memcpy(&address, &range_enable[40], sizeof address);
    return address;
  }
  // Types 22 and 23.
  void set_source(u64 address) { std::memcpy(&range_enable[68], &address, sizeof address); }
  void set_destination(u64 address) { std::memcpy(&range_enable[76], &address, sizeof address); }
  void set_peer(u64 address) { std::memcpy(&range_enable[40], &address, sizeof address); }  // types 17 and 20
};

class RhuneScheduler {
 public:
  static constexpr u32 kTasks = 48;

  constexpr RhuneScheduler(RhuneServiceHandle& radio, RhuneSupervisorDelegate& delegate)
      : radio_(radio), delegate_(delegate) {}

  // For jobs.
  bool has_room() const;
  std::span<RhuneSchedulerTask> tasks() { return tasks_; }  // also free ones, which have no owner
  RhuneSchedulerTask* createTask(const ServiceRequest& request, BEVRhuneJob& owner);  // null: all are taken
  IoStatus runTask(RhuneSchedulerTask& task, u64 start, u32 uncertainty);             // radio ticks
  IoStatus suspendTask(RhuneSchedulerTask& task);
  IoStatus invalidateTask(RhuneSchedulerTask& task);
  RhuneTaskState getTaskState(const RhuneSchedulerTask& task) const { return task.state; }
  RhuneSchedulerTask* find(const BEVRhuneJob& owner);  // the first one
  void abandon(const BEVRhuneJob& owner);  // ends all that it has; it does not hear of them any more

  // For what the radio says.
  RhuneSchedulerTask* find(u32 session);
  bool getTicketForSession(u16 session, u16& ticket);  // false: there is none
  IoStatus completeCommand(RhuneSchedulerTask& task, u16 status);
  void commandDropped(u32 id, u32 session, bool is_radio_down);
  void endUnwanted();  // what the radio could not be told before
  IoStatus cleanupCompletedTask(u32 session);
  void resetAllTasks();  // the radio has forgotten them

 private:
  IoStatus _execTask(RhuneSchedulerTask& task, u64 start, u32 uncertainty);
  IoStatus await(RhuneSchedulerTask& task, RhuneTaskState next, IoStatus sent, RhuneErrorRecord error);
  void removeTask(RhuneSchedulerTask& task);

  RhuneServiceHandle& radio_;
  RhuneSupervisorDelegate& delegate_;
  std::array<RhuneSchedulerTask, kTasks> tasks_{};
};
