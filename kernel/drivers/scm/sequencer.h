// The register-transfer sequencer. Each of its channels sends a program of words from memory over a serial link,
// without the core, and writes the answers into a ring in memory. Software, the channel's timer or an external line
// starts a run. A channel has one owner, who must serialise its use:
//
//   _ksq_scm_configure_channel(scm, channel, &config);         // once
//   _ksq_dev_attach_buffer(scm, channel, program, words);      // the owner cleans it from the cache
//   _ksq_scm_set_result_ring(scm, channel, ring, capacity, words, 1, 0);
//   _ksq_scm_attach_handler(scm, channel, KSQ_SCM_DONE, 0, handler, context);
//   _ksq_scm_enable_channel(scm, channel, true);
//
//   _ksq_scm_run(scm, channel);                                // then, after the call of the handler:
//   ... scm_next_result(scm, channel) ...
//   _ksq_scm_result_consume(scm, channel, 1);
//   _ksq_scm_arm_interrupt(scm, channel, KSQ_SCM_DONE);        // each call of a handler disarms it
//
// The functions in program.h convert a program from 8-bit, 16-bit or 32-bit items, and allocate its buffer and the
// ring.
#pragma once
// needs: kernel/drivers/scm
#include <span>

#include "kernel/devices/device.h"
#include "kernel/drivers/scm/records.h"
#include "kernel/drivers/scm/serial_interface.h"
#include "kernel/scheduler/lock.h"

struct Sequencer;

using scm_handler = void (*)(Sequencer* scm, u32 channel, void* context);  // called in interrupt context
enum KSQ_scm_event : u32 { KSQ_SCM_THRESHOLD = 0, KSQ_SCM_DONE = 1, KSQ_SCM_ABORT = 2, KSQ_SCM_EVENTS };

// Properties of a channel's buffer for its program or its results. KSQ_SCM_CONTINUES and KSQ_SCM_OPTION_3 only apply to
// programs.
enum KSQ_scm_buffer : u32 {
  KSQ_SCM_FIXED = 1,  // `_ksq_scm_load_sequence` reuses the buffer
  KSQ_SCM_OWNED = 2,  // allocated from the heap; freed when another buffer replaces it
  // Each run starts where the previous run ended, and not at the first word. KSQ_SCM_DONE is then only expected when
  // the ring is full.
  KSQ_SCM_CONTINUES = 4,
  KSQ_SCM_OPTION_3 = 8,
};

// Errors of the sequencer, and recovered errors of a link. An error handler returns 1 if it has handled the error.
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
    kSerial,               // the parent, a SerialInterface, encodes each channel's settings
    kNotifiesParent,       // the link needs no settings; the parent is notified of failures
    kWokenByRegisterRead,  // the link needs no settings; it wakes up when a register of the parent is read
  };

  KSQ_dev_handle* parent = nullptr;
  Mode mode = kSerial;
  u32 channels = 13;
  u32 done_line = 0, threshold_line = 0, error_line = 0;
  u32 configuration = 0;         // value of the block's configuration register
  bool has_bit29 = false;        // sets bit 29 of the block's control word
  bool on_demand_power = false;  // powered only while a channel is in use
  KSQ_dev_handle* clock_gate = nullptr;
  u32 gate = 0;
  u32 tick_rate = 24'000'000;  // in Hz; clock for the trigger times
  u32 time_limit = 10'000;     // for each wait for the hardware, in microseconds
};

struct scm_channel {
  struct Event {
    scm_handler handler;
    void* context;
  };

  u64 saved_position, saved_consumer;  // positions of a halted channel; 0 while they are in the registers
  u32* sequence;
  u32* ring;
  u64 ring_address;  // physical address
  u32 sequence_bytes;
  u32 word_width;  // in bits
  u32 capacity;    // size of the ring in words
  // Index of the last word in the ring that the firmware has read; the hardware writes up to this word.
  u32 index;
  u32 entry_words, unit_words;  // sizes of an entry with and without its time
  Event events[KSQ_SCM_EVENTS];
  bool in_use, halted, has_timestamps;
  u8 sequence_options, ring_options;  // KSQ_scm_buffer flags
  scm_serial_block serial;
};

struct Sequencer : KSQ_dev_handle, SequencerSettings {
  constexpr Sequencer(const RegisterWindow& window, const SequencerSettings& settings);

  scm_error_callback on_error = nullptr;
  void* error_context = nullptr;

  // The driver manages the following members.
  _ksq_lock lock;  // protects `users`, `stopped` and the power
  scm_channel** table = nullptr;
  u64 limit_ticks = 0, microsecond_ticks = 0;
  u32 users = 0;
  bool stopped = false, was_enabled = false;
};

enum KSQ_scm_selector : u32 {  // in addition to start, reset, idle and wake
  KSQ_SCM_CONFIGURE = 20,      // configures a channel from an scm_channel_config
  KSQ_SCM_ENABLE = 21,         // enables the block
  KSQ_SCM_RELEASE_ABORT = 22,  // argument 0: sets the block's abort bits; otherwise, clears them
};
KSQ_status _ksq_scm_control(Sequencer* scm, u32 selector, u64 argument, void* result);
// Selector for the device `parent` of a sequencer in mode `kNotifiesParent`. Sets the function that this device calls
// after a failure of the link, and the sequencer that it passes to the function.
constexpr u32 KSQ_SCM_CALL_RECOVERY = 21;
using scm_recovery_handler = void (*)(void* scm);

// Writes the crash log section kCrashSequencer.
u32 _ksq_scm_write_crashlog(void* scm, u8* output, u32 capacity);

KSQ_status _ksq_scm_configure_channel(Sequencer* scm, u32 channel, const scm_channel_config* config);
KSQ_status _ksq_scm_release_channel(Sequencer* scm, u32 channel);

KSQ_status _ksq_scm_set_sequence(Sequencer* scm, u32 channel, u64 physical, u32 words, u32 options);
KSQ_status _ksq_dev_attach_buffer(Sequencer* scm, u32 channel, u32* buffer, u32 words, u32 options = 0);
// Each run receives `unit_words` words. The ring must have room for at least `entries` entries (KSQ_ST_TOO_SMALL).
KSQ_status _ksq_scm_set_result_ring(Sequencer* scm, u32 channel, u32* ring, u32 capacity, u32 unit_words,
                                    u32 entries, u32 options);

// The following functions return KSQ_ST_CHANNEL_IDLE, which is not an error, if the channel was not used since its
// configuration.
constexpr KSQ_status KSQ_ST_CHANNEL_IDLE{0x1000'0001};
KSQ_status _ksq_scm_result_consume(Sequencer* scm, u32 channel, u32 entries);
KSQ_status _ksq_scm_result_restart(Sequencer* scm, u32 channel, u32* entries);
KSQ_status _ksq_scm_result_count(Sequencer* scm, u32 channel, u32* entries);
// Returns the oldest entry, read from memory and not from the cache. The ring's capacity must be a multiple of the size
// of an entry, so that no entry wraps around.
std::span<u32> scm_next_result(Sequencer* scm, u32 channel);

KSQ_status _ksq_scm_enable_channel(Sequencer* scm, u32 channel, bool on);
// Which `option` is right depends on the chip that triggers the channel.
KSQ_status _ksq_scm_set_trigger_mode(Sequencer* scm, u32 channel, bool on, bool option);
KSQ_status _ksq_scm_run(Sequencer* scm, u32 channel);

// A handler is called once, and then again after each _ksq_scm_arm_interrupt(). `threshold` is the number of
// entries at which the threshold handler is called.
KSQ_status _ksq_scm_attach_handler(Sequencer* scm, u32 channel, u32 event, u32 threshold, scm_handler handler,
                                   void* context);
KSQ_status _ksq_scm_set_threshold(Sequencer* scm, u32 channel, u32 entries);
KSQ_status _ksq_scm_arm_interrupt(Sequencer* scm, u32 channel, u32 event);
KSQ_status _ksq_scm_disarm_interrupts(Sequencer* scm, u32 channel);

// Sets or stops the channel's timer, which starts a run every `value` + 1 ticks of the timers' clock.
KSQ_status _ksq_scm_set_aux_word(Sequencer* scm, u32 channel, bool on, u32 value);
KSQ_status _ksq_scm_set_option_word(Sequencer* scm, u32 channel, bool flag_a, bool flag_b, u32 value);
KSQ_status _ksq_scm_get_error_status(Sequencer* scm, u64* status);
// Gets the channel at which the sequencer has stalled.
KSQ_status _ksq_scm_get_active_channel(Sequencer* scm, u32* channel);

extern const KSQ_dev_method kSequencerMethods[1];
constexpr Sequencer::Sequencer(const RegisterWindow& window, const SequencerSettings& settings)
    : KSQ_dev_handle(window, kSequencerMethods), SequencerSettings(settings) {}
