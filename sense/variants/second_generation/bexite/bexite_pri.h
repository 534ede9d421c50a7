// The optical front end: brings the chip up after every reset, starts and stops its measurements, and hands on what it
// has measured. All of it happens on the thread "bc_optical", after a frame or when something was requested. 0: done, 1:
// failed.
#pragma once
#include "kernel/threads/semaphore.h"
#include "sense/front_ends/command_batch.h"
#include "sense/variants/second_generation/bexite/frame.h"

enum BexiteState : u32 {
  kBexiteReset,      // until a frame says that the chip is ready
  kBexiteBadTrims,   // until other ones and a reset have come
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

// How the chip is set up after a reset.
struct BexiteTrims {
  static constexpr u32 kLargestA = 15, kLargestB = 63;
  u8 a = 0, b = 31;
};
extern BexiteTrims bexite_trims;
extern u8 bexite_startup_check;  // in steps that it confirms

// Commands of the host's own, in manual mode. Those with a window go out alone, without an end and checksums.
struct BexiteBatch : CommandBatch<400> {
  bool has_window;
};
extern BexiteBatch bexite_pri_batch;
u32 bexite_pri_reg_write(u16 value, u32 address);
u32 bexite_pri_reg_read(u16* out, u32 address, u32 count);
u32 bexite_pri_window_read(std::span<u16, 256> window);

// For the thread.
bool bexite_pri_open();
void bexite_pri_reset();
void bexite_pri_state_step(const BexiteFrame& frame);  // a good one, which has been parsed
void bexite_pri_serve_request();
void bexite_pri_begin_watch();
void bexite_pri_wdg_set(u32 on);
void bexite_pri_wdg_kick();
void bexite_pri_queue_drain();

extern bexite_frame_record bexite_record;  // of the latest frame
void bexite_pri_frame_parse(const BexiteFrame* frame,
                            bool refresh);  // null: forgets how many there were
