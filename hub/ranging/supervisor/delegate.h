// The supervisor as those see it that work for it: the radio's handle, the scheduler and the jobs. All of them live on its
// run loop, so nothing of ranging is locked, and an operation is over when it returns. What comes back into an object
// while it is at work is said where it happens.
#pragma once
#include "hub/framework/services/service.h"
#include "hub/ranging/advertisers/advertisers.h"
#include "hub/ranging/coexistence/baseband_coex.h"
#include "hub/ranging/protocol.h"

// Why a command will not be answered any more.
enum class CommandLoss : u8 { not_sent, not_answered, radio_is_down };

class RhuneSupervisorDelegate {
 public:
  // From the radio.
  virtual void handleRhunePacket(RadioPacketClass what, Bytes body) = 0;
  virtual void onRhuneStateUpdate(u32 state) = 0;
  virtual void onRhuneDidOpenUserClient() = 0;
  virtual void onRhuneDidCloseUserClient() = 0;
  virtual void onCommandQueueDrained() = 0;      // after a reset
  virtual void on_command_queue_has_room() = 0;  // after it refused or lost some
  virtual void on_command_dropped(u32 id, u16 session, CommandLoss loss) = 0;

  // From jobs. Urgent reports wake the host.
  virtual void onJobCreated() = 0;
  virtual void onJobDestroyed() = 0;
  virtual bool isRhuneCoexAllowed() const = 0;  // whether jobs ask the baseband to leave them room
  virtual BasebandCoexState& getCoexObject() = 0;
  virtual void publishReport(u64 time, const RhuneHostReport& report, bool is_urgent = false) = 0;
  virtual void reportError(const RhuneErrorRecord& error) = 0;
  virtual bool b_to_a_time(RangingClock from, RangingClock to, u64 time, u64& result) = 0;
  virtual u64 hub_time_of(u64 radio_ticks) = 0;  // now, if the clocks are not known yet
  virtual bool isLogVerbose() = 0;
  virtual bool is_host_awake() const = 0;  // else it hears only what is urgent
  virtual RhuneAdvertisers& advertisers() = 0;

 protected:
  ~RhuneSupervisorDelegate() = default;
};
