// Configuration records for a sequencer's channel.
#pragma once
#include "common/types.h"

// An external line that starts the channel's program. The hardware has two types of lines, with sixteen lines each.
struct scm_trigger {
  u32 unused[2];
  u32 line;
  u32 line_type;                // 0: first type; any other value: second type
  u32 first_time, second_time;  // in microseconds; a channel only uses those of its first trigger
};
static_assert(sizeof(scm_trigger) == 24);

enum scm_frame_mode : u32 {
  SCM_FRAME_PLAIN = 0,
  SCM_FRAME_SUB_MODE = 1,           // selected by `sub_mode`
  SCM_FRAME_PLAIN_WITH_MODE_2 = 2,  // plain, but sets the bit `mode_2`
};
struct scm_serial_request {
  u32 frame_mode;    // scm_frame_mode
  u32 sub_mode;      // 1, 4 or 8; for SCM_FRAME_SUB_MODE
  u32 clock_source;  // 0 or 1
  u32 frequency;     // in Hz
  u32 option_a, option_b;
  u32 word_width;  // 8, 16 or 32 bits
  u8 option_c, option_d;
  u8 control_bits;
  u8 unused;
  u32 first_delay, second_delay;  // in microseconds
};
static_assert(sizeof(scm_serial_request) == 40);

struct scm_channel_config {
  static constexpr u32 kMaxTriggers = 2;

  u32 channel;
  u8 timestamps;  // if not 0, each entry of the result ring begins with its time in two words
  u8 unused[3];
  u32 parameter;  // value for the channel's register `ChannelParameter`, below 65536; 0: unchanged
  u32 link_channel;
  u8 link_enable, link_option;
  u32 link_count;
  u32 triggers;          // number of triggers; 0 means 1
  u32 second_parameter;  // value for the channel's register `SecondChannelParameter`; 0: unchanged
  scm_trigger trigger[kMaxTriggers];
  scm_serial_request serial;
};
static_assert(sizeof(scm_channel_config) == 120);

constexpr void scm_trigger_defaults(scm_trigger* trigger) { *trigger = {.line = 1, .first_time = 50}; }
constexpr void scm_serial_defaults(scm_serial_request* request) {
  *request = {.frame_mode = SCM_FRAME_PLAIN_WITH_MODE_2,
              .sub_mode = 1,
              .frequency = 8'000'000,
              .word_width = 32,
              .first_delay = 1000,
              .second_delay = 1000};
}
