// The register-transfer sequencer. Each of its channels sends a program of words from memory over a serial link, by
// itself, and writes what comes back into a ring in memory. Software, the channel's timer or an external line starts a
// run. A channel has one owner, who serialises its use:
//
//   _ksq_scm_configure_channel(scm, channel, &config);         // once
//   _ksq_dev_attach_buffer(scm, channel, program, words);      // cleaned from the cache by its owner
//   _ksq_scm_set_result_ring(scm, channel, ring, capacity, words, 1, 0);
//   _ksq_scm_attach_handler(scm, channel, KSQ_SCM_DONE, 0, handler, context);
//   _ksq_scm_enable_channel(scm, channel, true);
//
//   _ksq_scm_run(scm, channel);                                // and, when the handler has been called:
//   ... scm_next_result(scm, channel) ...
//   _ksq_scm_result_consume(scm, channel, 1);
//   _ksq_scm_arm_interrupt(scm, channel, KSQ_SCM_DONE);        // each call of a handler disarms it
//
// program.h loads programs from items of any width and looks after the memory.
#pragma once
// needs: kernel/drivers/scm
#include <span>

#include "kernel/devices/device.h"
#include "kernel/drivers/scm/records.h"
#include "kernel/drivers/scm/serial_interface.h"
#include "kernel/scheduler/lock.h"

struct Sequencer;

using scm_handler = void (*)(Sequencer* scm, u32 channel, void* context);  // in interrupt context
enum KSQ_scm_event : u32 { KSQ_SCM_THRESHOLD = 0, KSQ_SCM_DONE = 1, KSQ_SCM_ABORT = 2, KSQ_SCM_EVENTS };

// What a buffer is to its channel. The last two are for programs.
enum KSQ_scm_buffer : u32 {
  KSQ_SCM_FIXED = 1,    // `_ksq_scm_load_sequence` uses it again
  KSQ_SCM_OWNED = 2,    // from the heap, to which it returns when another one takes its place
  KSQ_SCM_GOES_ON = 4,  // each run sends the words behind those of the last one
  KSQ_SCM_OPTION_3 = 8,
};

// An error of the block, or of a link that was recovered. Whoever answers 1 has taken care of it.
enum KSQ_scm_error : u32 {
  KSQ_SCM_ERROR = 1,
  KSQ_SCM_SECOND_ERROR = 2,
  KSQ_SCM_STALLED = 3,
  KSQ_SCM_CHANNEL_STALLED = 4
};
using scm_error_callback = u32 (*)(Sequencer* scm, u32 channel, void* context, u32 kind, KSQ_status status,
                                   u64 detail);
constexpr u32 kNoScmChannel = 0xFFFF'FFFF;

struct SequencerSettings {
  enum Mode : u32 {
    kSerial,      // the parent, a SerialInterface, encodes the settings of each channel
    kRecovering,  // a link that needs none; the parent is asked for a call when it has failed
    kWoken,       // a link that needs none and is woken by a read of the parent's registers
  };

  KSQ_dev_handle* parent = nullptr;
  Mode mode = kSerial;
  u32 channels = 13;
  u32 done_line = 0, threshold_line = 0, error_line = 0;
  u32 configuration = 0;         // of the block
  bool has_bit29 = false;        // of its control word
  bool on_demand_power = false;  // only while a channel is in use
  KSQ_dev_handle* clock_gate = nullptr;
  u32 gate = 0;
  u32 tick_rate = 24'000'000;  // Hz, counts the times of triggers
  u32 time_limit = 10'000;     // microseconds
};

struct scm_channel {
  struct Event {
    scm_handler handler;
    void* context;
  };

  u64 saved_position, saved_consumer;  // of a halted channel; 0 while the registers hold them
  u32* sequence;
  u32* ring;
  u64 ring_address;  // physical
  u32 sequence_bytes;
  u32 word_width;               // bits
  u32 capacity;                 // of the ring, in words
  u32 index;                    // of the word before the next unread entry
  u32 entry_words, unit_words;  // with the time and without
  Event events[KSQ_SCM_EVENTS];
  bool in_use, halted, has_timestamps;
  u8 sequence_options, ring_options;  // of KSQ_scm_buffer
  scm_serial_block serial;
};

struct Sequencer : KSQ_dev_handle, SequencerSettings {
  constexpr Sequencer(const RegisterWindow& window, const SequencerSettings& settings);

  scm_error_callback on_error = nullptr;
  void* error_context = nullptr;

  // The driver's own.
  _ksq_lock lock;  // guards `users`, `stopped` and the power
  scm_channel** table = nullptr;
  u64 limit_ticks = 0, microsecond_ticks = 0;
  u32 users = 0;
  bool stopped = false, was_enabled = false;
};

enum KSQ_scm_selector : u32 {  // besides start, reset, idle and wake
  KSQ_SCM_CONFIGURE = 20,      // a channel, as its scm_channel_config says
  KSQ_SCM_ENABLE = 21,         // the block
  KSQ_SCM_RELEASE_ABORT = 22,  // or, with argument 0, abort
};
KSQ_status _ksq_scm_control(Sequencer* scm, u32 selector, u64 argument, void* result);
// To the parent in the mode `kRecovering`: whom to call, an scm_recovery, when the link has failed, and with what.
constexpr u32 KSQ_SCM_CALL_RECOVERY = 21;
using scm_recovery = void (*)(void* scm);

// A crash-log section: kCrashSequencer.
u32 _ksq_scm_write_crashlog(void* scm, u8* output, u32 room);

KSQ_status _ksq_scm_configure_channel(Sequencer* scm, u32 channel, const scm_channel_config* config);
KSQ_status _ksq_scm_release_channel(Sequencer* scm, u32 channel);

KSQ_status _ksq_scm_set_sequence(Sequencer* scm, u32 channel, u64 physical, u32 words, u32 options);
KSQ_status _ksq_dev_attach_buffer(Sequencer* scm, u32 channel, u32* buffer, u32 words, u32 options = 0);
// `unit_words` are received in each run; the ring has room for at least so many entries.
KSQ_status _ksq_scm_set_result_ring(Sequencer* scm, u32 channel, u32* ring, u32 capacity, u32 unit_words,
                                    u32 entries, u32 options);

// These answer KSQ_ST_CHANNEL_IDLE, no error, for a channel that has not been used since it was configured.
constexpr KSQ_status KSQ_ST_CHANNEL_IDLE{0x1000'0001};
KSQ_status _ksq_scm_result_consume(Sequencer* scm, u32 channel, u32 entries);
KSQ_status _ksq_scm_result_restart(Sequencer* scm, u32 channel, u32* entries);
KSQ_status _ksq_scm_result_count(Sequencer* scm, u32 channel, u32* entries);
// The oldest entry, fresh from memory, in a ring that holds whole entries.
std::span<u32> scm_next_result(Sequencer* scm, u32 channel);

KSQ_status _ksq_scm_enable_channel(Sequencer* scm, u32 channel, bool on);
// With `option` an entry has the time at which the line called; otherwise that at which the link was free for it.
KSQ_status _ksq_scm_set_trigger_mode(Sequencer* scm, u32 channel, bool on, bool option);
KSQ_status _ksq_scm_run(Sequencer* scm, u32 channel);

// Handlers are called once and armed again. The threshold is the number of entries that calls its handler.
KSQ_status _ksq_scm_attach_handler(Sequencer* scm, u32 channel, u32 event, u32 threshold, scm_handler handler,
                                   void* context);
KSQ_status _ksq_scm_set_threshold(Sequencer* scm, u32 channel, u32 entries);
KSQ_status _ksq_scm_arm_interrupt(Sequencer* scm, u32 channel, u32 event);
KSQ_status _ksq_scm_disarm_interrupts(Sequencer* scm, u32 channel);

KSQ_status _ksq_scm_set_aux_word(Sequencer* scm, u32 channel, bool on, u32 value);  // the channel's timer
KSQ_status _ksq_scm_set_option_word(Sequencer* scm, u32 channel, bool flag_a, bool flag_b, u32 value);
KSQ_status _ksq_scm_get_error_status(Sequencer* scm, u64* status);
KSQ_status _ksq_scm_get_active_channel(Sequencer* scm, u32* channel);  // at which the block has stalled

extern const KSQ_dev_method kSequencerMethods[1];
constexpr Sequencer::Sequencer(const RegisterWindow& window, const SequencerSettings& settings)
    : KSQ_dev_handle(window, kSequencerMethods), SequencerSettings(settings) {}
