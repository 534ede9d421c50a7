// Starts, runs and stops the kelsund chip, and restarts it after a failure.
#pragma once
#include "common/types.h"
#include "kernel/scheduler/lock.h"
#include "sense/kelsund_chip/protocol.h"
#include "sense/platform/comm_status.h"

enum KelsundState : u32 {
  kKelsundHalted,
  kKelsundAwaitingReadiness,  // after a halt: the next frame shows whether the chip can be configured
  kKelsundReady,              // configured; the link is off
  kKelsundStartingToStream,
  kKelsundStartingToRun,
  kKelsundStreaming,
  kKelsundPausing,   // will return to streaming
  kKelsundStopping,  // will stop instead of returning to streaming
  kKelsundRunning,
};
extern KelsundState kls_state;
// Protects the chip and its state, which the chip's thread and the host's requests use.
extern _ksq_lock kls_lock;

// Settings of the host.
extern bool kelsund_is_manual;   // the host controls the chip directly
extern bool kelsund_holds_link;  // keeps the link on

// These functions also succeed if the chip is already in the requested state.
CommStatus kls_start(bool runs);
CommStatus kls_stop();
CommStatus kls_enter_run();
bool kls_is_active();

void kls_stream_update();
void kls_stream_restart();
void kls_wdg_set(u32 on);
void kls_wdg_expired(u32 id);
bool kls_control_start();

// Functions that are called while a frame is handled.
struct KelsundCallbacks {
  void (*on_frame)(bool is_after_restart);  // processes the record of this frame
  void (*on_reset)();
  void (*on_started)();  // called when the chip begins to stream, to calculate the scale of its samples
};
void kls_handle_frame(KelsundStatus status, const KelsundCallbacks& callbacks);
// Called when the chip's thread was woken without a frame.
void kls_handle_wake(const KelsundCallbacks& callbacks);
