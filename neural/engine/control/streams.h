// Streams (channels) of CQTXController. Commands of the host are meant to set up, start and stop them, but none does so
// yet. Each stream already has its state machine, and a pipe through which it can notify the controller.
#pragma once
#include <optional>

#include "neural/framework/objects/state_machine.h"
#include "neural/framework/tasks/pipe.h"

constexpr u32 kStreamCount = 3;

enum StreamEvent : u32 {
  kChannelStart,
  kChannelStop,
  kChannelStandby,
  kChannelReset,
  kChannelCmdReady,
  kAnyChannelCommand,
  kChannelSetup,
  kChannelTearDown
};

class CQTXController;

class Stream {
 public:
  Stream(u32 index, CQTXController& controller);
  ~Stream();
  Stream(const Stream&) = delete;

  u32 index() const { return index_; }
  int post(StreamEvent event) { return CFSM::PostCallback(fsm, event); }
  _ksq_semaphore* notificationSema() const { return semaphore_; }
  CPipe& notifications() { return pipe_; }

 private:
  enum State : u32 { kIdle, kSetUp, kStopped, kStandby, kRunning };
  static const sCFSMElem fsmChannel[];

  // Actions of the state machine.
  int ChannelCmd();
  int ChannelCmdInvalid();
  int ChannelSetup();
  int ChannelReset() { return 0; }
  int ChannelStart() { return 0; }
  int ChannelStop() { return 0; }
  int ChannelStandby() { return 0; }
  int ChannelTearDown() { return 0; }

  const u32 index_;
  CQTXController& controller_;
  const PooledSignal semaphore_;
  CPipe pipe_;
  CFSM::Machine* const fsm;
};
