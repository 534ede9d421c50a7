// Starts, runs and stops the kelsund chip, and starts it anew whenever it has failed.
#pragma once
#include "common/types.h"
#include "kernel/scheduler/lock.h"
#include "sense/kelsund_chip/protocol.h"
#include "sense/platform/comm_status.h"

enum KelsundState : u32 {
  kKelsundHalted,
  kKelsundWaits,  // for the chip, after it was halted
  kKelsundReady,  // set up; the link is off
  kKelsundStarts,
  kKelsundStartsToRun,
  kKelsundStreams,
  kKelsundPauses,  // goes back to streaming
  kKelsundEnds,    // and to rest
  kKelsundRuns,
};
extern KelsundState kls_state;
// Guards the chip and all that is known of it: its thread and the host's requests take turns.
extern _ksq_lock kls_lock;

// The host's.
extern bool kelsund_is_manual;   // it drives the chip
extern bool kelsund_holds_link;  // it stays on

// They succeed also if it is so already.
CommStatus kls_start(bool runs);
CommStatus kls_stop();
CommStatus kls_enter_run();
bool kls_is_active();

void kls_stream_update();
void kls_stream_restart();
void kls_wdg_set(u32 on);
void kls_wdg_expired(u32 id);
bool kls_control_start();

// What comes of a frame. The clients' functions are called in between.
struct KelsundClient {
  void (*deliver)(bool is_after_restart);  // the record of this frame
  void (*reset)();
  void (*started)();  // the chip streams: its scale is known now
};
void kls_follow(KelsundStatus status, const KelsundClient& client);
void kls_attend();  // somebody has woken the chip's thread
