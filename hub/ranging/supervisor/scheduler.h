// The radio's sessions. A task is one of them, and its number is the radio's name for it. It knows the job that it belongs
// to, and jobs ask here for their tasks, so nobody keeps one that is gone. A task outlives its job until the radio has
// let go of the session.
//
//   createTask -> waiting_trigger -> runTask -> (radio) -> running -> suspendTask -> (radio) -> waiting_trigger
//                       invalidateTask, from wherever it is -> (radio, if it knows the session) -> gone
//
// What the radio does with a session and what is wanted of it are two states. What the radio says, and what it was never
// told, changes the first; jobs change the second. A radio that ranges on against their will is told so again.
#pragma once
#include <array>
#include <optional>

#include "hub/ranging/supervisor/service_handle.h"

class BEVRhuneJob;

enum class RhuneTaskState : u8 { none, waiting_trigger, waiting_firmware, running };

struct RhuneSchedulerTask {
  enum class Session : u8 { none, ranging, ending };  // ending: it may still tell of the end
  enum class Wish : u8 { nothing, ranging, removal };

  bool is_taken = false;
  BEVRhuneJob* owner = nullptr;
  u16 id = 0;  // the radio's session
  u16 ticket = 0;
  Session session = Session::none;
  Wish wish = Wish::nothing;
  std::optional<u32> asked;  // the command that the radio has to answer
  u32 session_type = 0;
  u64 start = 0;  // radio ticks, when it was run
  std::array<u8, sizeof ServiceRequest::range_enable> range_enable{};

  RhuneTaskState state() const {
    if (!is_taken) return RhuneTaskState::none;
    if (asked) return RhuneTaskState::waiting_firmware;
    return session == Session::ranging ? RhuneTaskState::running : RhuneTaskState::waiting_trigger;
  }
  bool is_starting() const { return asked && *asked != kRangeDisable; }
  bool is_stopping() const { return wish != Wish::ranging && session == Session::ranging; }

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
  bool has_room() { return find_place(); }
  std::span<RhuneSchedulerTask> tasks() { return tasks_; }  // also free ones, which have no owner
  RhuneSchedulerTask* createTask(const ServiceRequest& request, BEVRhuneJob& owner);  // null: all are taken
  IoStatus runTask(RhuneSchedulerTask& task, u64 start, u32 uncertainty);             // radio ticks
  IoStatus suspendTask(RhuneSchedulerTask& task);
  IoStatus invalidateTask(RhuneSchedulerTask& task);
  RhuneTaskState getTaskState(const RhuneSchedulerTask& task) const { return task.state(); }
  RhuneSchedulerTask* find(const BEVRhuneJob& owner);  // the first one
  void abandon(const BEVRhuneJob& owner);  // ends all that it has; it does not hear of them any more

  // For what the radio says.
  RhuneSchedulerTask* find(u32 session);
  bool getTicketForSession(u16 session, u16& ticket);  // false: there is none
  IoStatus complete_command(RhuneSchedulerTask& task, u32 command, u16 status);
  void command_dropped(u32 command, u32 session, CommandLoss loss);
  void notice_ranging(RhuneSchedulerTask& task);
  IoStatus cleanupCompletedTask(u32 session);
  void resetAllTasks();  // the radio has forgotten them

  void end_unwanted();  // what the radio could not be told before

 private:
  RhuneSchedulerTask* find_place();
  IoStatus _execTask(RhuneSchedulerTask& task, u64 start, u32 uncertainty);
  bool stop(RhuneSchedulerTask& task);
  void complain(RangingDetail detail, s64 argument);
  void removeTask(RhuneSchedulerTask& task);

  RhuneServiceHandle& radio_;
  RhuneSupervisorDelegate& delegate_;
  std::array<RhuneSchedulerTask, kTasks> tasks_{};
};
