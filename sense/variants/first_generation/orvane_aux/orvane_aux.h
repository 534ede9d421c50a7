// The auxiliary optical front end: brings the chip up whenever it has started, and starts and stops its measurements. The
// host's requests come on another thread than its frames.
#pragma once
#include "common/saturating.h"
#include "sense/front_ends/chip_link.h"
#include "sense/variants/first_generation/orvane_aux/frame.h"
#include "sense/variants/first_generation/orvane_aux/registers.h"

enum AuxState : u32 {
  kAuxOff,
  kAuxIdle,
  kAuxStartsStream,
  kAuxStreams,
  kAuxStopsStream,
  kAuxUnused,
  kAuxMeasuresSingly,
  kAuxStopsMeasuring
};
extern AuxState _orvane_aux_state;
extern bool orvane_aux_is_direct;  // the host drives the chip itself

// Numbers of the error log, as the host reads it.
enum AuxError : u32 {
  kAuxSilences = 0,
  kAuxMostQueued = 1,
  kAuxOverflows = 2,
  kAuxStatus1 = 3,
  kAuxStatus2 = 4,
  kAuxStatus5 = 5,
  kAuxStatus6 = 6,
  kAuxStatus7 = 7,
  kAuxStatus9 = 8,
  kAuxStatus8 = 9,
  kAuxBadChecksums = 10,
  kAuxRestarts = 12,
  kAuxResets = 13,
  kAuxStatus4 = 14,
  kAuxErrors
};
extern Saturating _orvane_aux_error_log[kAuxErrors], orvane_aux_statistics[kAuxErrors];
void orvane_aux_count(AuxError error);  // in both

// 0: done, 1: failed, 2: a bad argument, 4: not in this state, 5: not now.
enum AuxRequest : u32 { kAuxStop, kAuxStartStream, kAuxStartSingle };
u32 orvane_aux_request(u32 kind);
u32 orvane_aux_start_a();  // the stream
u32 orvane_aux_start_b();  // single measurements
u32 orvane_aux_mode_set(u32 mode, u32 value);

u32 orvane_aux_flush(bool force = false);  // 1 also if there was nothing to write
u32 orvane_aux_reg_write(const ChipField& field, u32 value);
u32 orvane_aux_reg_read(u32 page, u16* out, u32 address, u32 count);
u32 orvane_aux_port_read(u16* out, u32 port, u32 count);
u32 orvane_aux_block_write(u32 page, u32 address, const u16* values, u32 count);

constexpr u32 kAuxCoefficients = 256;
extern u16 orvane_aux_coefficients[kAuxCoefficients];
u32 orvane_aux_coeff_upload();

u32 orvane_aux_power_set(u32 on);
void orvane_aux_reset();
void orvane_aux_state_park();  // the chip has started again by itself
void orvane_aux_wdg_set(u32 on);
void orvane_aux_wdg_expired(u32 id);
void orvane_aux_wdg_kick();
bool orvane_aux_start();

// After each frame. The clients hear of the record in `record_clients`' own time.
struct AuxClients {
  void (*record)();
  void (*restart)();
};
void orvane_aux_state_step(kelsund_record& record, AuxStatus status, const AuxClients& clients);
