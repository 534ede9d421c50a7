// The primary optical front end: brings the chip up whenever it has started, and starts and stops its measurements. All
// of it happens on the thread "bc_optical", after a frame or when a request has come. 0: done, 1: failed.
#pragma once
#include "common/saturating.h"
#include "kernel/threads/semaphore.h"
#include "sense/front_ends/chip_link.h"
#include "sense/front_ends/command_batch.h"
#include "sense/variants/first_generation/orvane/frame.h"

enum OrvaneState : u32 { kOrvaneOff, kOrvaneStopping, kOrvaneIdle, kOrvaneStarting, kOrvaneRunning };
extern OrvaneState _orvane_pri_state;
extern _ksq_semaphore orvane_pri_request;  // there is something to do before the next frame

// Numbers of the error log, as the host reads it.
enum OrvaneError : u32 {
  kWatchedSaturations = 0,
  kSaturations = 1,
  kStatus10 = 2,
  kTag8 = 3,
  kUnconfirmedStops = 4,
  kQueueOverflows = 5,
  kStatus1 = 6,
  kUnhealthy = 7,
  kStatus12 = 8,
  kSilences = 9,
  kMostQueued = 10,
  kBadChecksums = 11,
  kFailedBringUps = 12,
  kUnexpectedRestarts = 13,
  kStatus2 = 14,
  kStatus13 = 15,
  kStatus11 = 16,
  kTag9 = 17,
  kTag29 = 18,
  kTag28 = 19,
  kStatus6 = 20,
  kSecondUnhealthy = 22,
  kStatus15 = 23,
  kResets = 24,
  kMissingStarts = 25,
  kDuplicates = 26,
  kTag9Saturated = 27,
  kTag9Alone = 28,
  kSaturatedAlone = 29,
  kSecondStatus0 = 30,
  kOrvaneErrors
};
extern Saturating _orvane_pri_error_log[kOrvaneErrors];
extern Saturating orvane_pri_statistics[44];
void orvane_pri_count(OrvaneError error);  // in both

// What the host may decide for us.
struct OrvaneOverrides {
  bool is_direct;        // it drives the chip itself; no algorithm gets a frame
  bool apply_pending;    // what it has changed goes out with the next frame
  bool monitoring;       // register 0x24 is its own
  bool pattern_enables;  // so are the enable bits of the patterns
  bool lock_out_blocked;
};
extern OrvaneOverrides orvane_pri_overrides;

u32 orvane_pri_cmd_send(const u16* words, u32 count);
u32 orvane_pri_reg_write(u16 value, u32 address);
struct OrvaneWrite {
  u16 value;
  u8 page, address;
};
u32 orvane_pri_reg_write_rec(const OrvaneWrite& record);
u32 orvane_pri_reg_read(u16* out, u32 page, u32 start, u32 count);
u32 orvane_pri_port_read(u16* out, u32 address, u32 count);
u32 orvane_pri_indirect_write(u8 address, u8 data);
u32 orvane_pri_flush(bool* notify, bool force);
void orvane_pri_defaults_load();
bool orvane_pri_rev1_check();

using OrvaneBatch = CommandBatch<ChipLink::kMostWords>;
extern OrvaneBatch orvane_pri_batch;

u32 orvane_pri_power_set(u32 on);
bool orvane_pri_dev_call(u32 channel, u32 on);  // of the sequencer; true: it has failed
void orvane_pri_reset();
void orvane_pri_note_restart();  // the chip has started again by itself
u32 orvane_pri_request_start();
u32 orvane_pri_request_stop();
u32 orvane_pri_apply();
void orvane_pri_state_step();  // after each frame, and when there was a request
void orvane_pri_frame_done();
void orvane_pri_serve_request();
void orvane_pri_wdg_set(u32 on);
void orvane_pri_wdg_kick();
void orvane_pri_wdg_expired(u32 id);
void orvane_pri_begin_watch();
bool orvane_pri_command_start();

// Those who get the frames, on the front end's thread.
struct OrvaneClient {
  u32 (*frame)(const OrvaneFrame* frame);
  u32 (*restart)();
  void (*request)();  // somebody has signalled orvane_pri_request
};
bool orvane_pri_add_client(const OrvaneClient& client);  // false: there are four

// What the thread has found out about the latest frame.
extern OrvaneFrame orvane_pri_frame;
extern bool orvane_pri_configuration_changed;
void orvane_pri_frame_cache_reset();
void orvane_pri_queue_drain();
