// The supervisor's interface for the objects that it owns: the radio's handle, the scheduler and the jobs. All of them
// run on the supervisor's run loop, so ranging needs no locks, and an operation is complete when it returns. If a call
// may re-enter an object, this is documented at the call.
#pragma once
#include "hub/framework/services/service.h"
#include "hub/ranging/advertisers/advertisers.h"
#include "hub/ranging/coexistence/baseband_coex.h"
#include "hub/ranging/protocol.h"

// Reasons why a command will not be answered.
enum class CommandFailure : u8 { not_sent, no_response, radio_down };

class RhuneSupervisorDelegate {
 public:
  // The radio's handle calls the following functions.
  virtual void handleRhunePacket(RadioPacketClass what, Bytes body) = 0;
  virtual void onRhuneStateUpdate(u32 state) = 0;
  virtual void onRhuneDidOpenUserClient() = 0;
  virtual void onRhuneDidCloseUserClient() = 0;
  virtual void onCommandQueueDrained() = 0;  // called when the queue is empty after a reset
  // Called when the queue has space again after a command was refused or dropped.
  virtual void on_command_queue_space() = 0;
  virtual void on_command_dropped(u32 id, u16 session, CommandFailure failure) = 0;

  // The jobs call the following functions. Urgent reports wake the host.
  virtual void onJobCreated() = 0;
  virtual void onJobDestroyed() = 0;
  // Returns whether jobs may request the baseband to avoid the channels that they use for ranging.
  virtual bool isRhuneCoexAllowed() const = 0;
  virtual BasebandCoexState& getCoexObject() = 0;
  virtual void publishReport(u64 time, const RhuneHostReport& report, bool is_urgent = false) = 0;
  virtual void reportError(const RhuneErrorRecord& error) = 0;
  virtual bool b_to_a_time(RangingClock from, RangingClock to, u64 time, u64& result) = 0;
  // Converts a time of the radio's clock. Returns the current time if the clocks are not synchronised yet.
  virtual u64 to_hub_time(u64 radio_ticks) = 0;
  virtual bool isLogVerbose() = 0;
  virtual bool is_host_awake() const = 0;  // while the host is asleep, it only receives urgent reports
  virtual RhuneAdvertisers& advertisers() = 0;

 protected:
  ~RhuneSupervisorDelegate() = default;
};
