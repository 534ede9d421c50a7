// The optical front end: brings the chip up after every reset, starts and stops its measurements, and hands on what it
// has measured. All of it happens on the thread "bc_optical", after a frame or when something was requested. 0: done, 1:
// failed.
#pragma once
#include "common/saturating.h"
#include "kernel/threads/semaphore.h"
#include "sense/variants/second_generation/bexite/frame.h"

enum BexiteState : u32 {
  kBexiteReset,      // until a frame says that the chip is ready
  kBexiteBadTrims,   // for good
  kBexiteFirstStep,  // of three that the chip confirms
  kBexiteLastStep = 4,
  kBexiteStopping = 6,  // until a frame says that it has
  kBexiteIdle = 8,
  kBexiteRunning = 10
};
extern BexiteState _bexite_pri_state;

// Those who get the frames. `is_stable`: everything that was written to the chip is in force.
struct BexiteClient {
  u32 (*frame)(const bexite_frame_record* record, bool is_stable);
  u32 (*restart)();             // the chip is up for the first time
  void (*request)() = nullptr;  // somebody has signalled bexite_pri_request
};
bool bexite_pri_add_client(const BexiteClient& client);  // false: there are four
extern _ksq_semaphore bexite_pri_request;                // there is something to do before the next frame

// From any thread. Each resource measures from its start to its stop, and the chip runs for both.
u32 bexite_pri_request_start(u32 resource);
u32 bexite_pri_request_stop(u32 resource);
u32 bexite_pri_apply();  // what has changed in the registers

extern bool bexite_manual_mode;  // the host decides what the chip does; no algorithm gets a frame
extern void (*bexite_pri_event_hook)(u8 state);  // lamps see too much light, or no longer
