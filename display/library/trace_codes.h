// The events of the display in the host's trace. The comments list their arguments. If the name of an event ends with
// "begin", the event with the next number marks the end of the same operation.
#pragma once
#include "common/types.h"

enum class TraceCode : u32 {
  // The way of a swap from the host to the panel, in this order. The first argument is the swap's ID.
  swap_started = 0x3180'0034,
  swap_submission_begin = 0x3180'01E1,
  swap_not_queued = 0x3180'0014,         // masks of enabled and complete layers
  swap_description = 0x3180'0300,        // presentation time
  layer_sizes = 0x3180'0038,             // of three layers
  layer_formats = 0x3180'0050,           // of two layers, intent
  swap_presentation_time = 0x3180'0054,  // presentation time
  first_layer_area = 0x3180'010C,        // position and size of the source, position of the destination
  further_layer_area = 0x3180'0110,      // the same
  swap_queued = 0x3180'0010,             // masks of enabled and complete layers, intent
  // Presentation time. Recorded again whenever the pipe could take the swap, but the swap is not due yet.
  swap_not_due = 0x3180'0130,
  submission_time = 0x3180'0138,            // time
  layer_ready = 0x3180'0020,                // masks of enabled and complete layers, layer
  layer_ready_early = 0x3180'0024,          // the same, if the swap is not queued yet
  layer_refused = 0x3180'0028,              // the same, if the swap does not change this layer
  surface_ready = 0x3180'030C,              // layer, surface
  surface_signalled_by_host = 0x3180'0458,  // surface, time, result
  swap_obsolete = 0x3180'011C,              // ID of the swap that replaces it, intent
  frame_started = 0x3180'013C,              // index of the frame, presentation time
  swap_completion_begin = 0x3180'01E9,      // whether the swap was shown
  shown_surfaces = 0x3180'001C,             // surfaces (in one number) and formats of two layers
  completion_time = 0x3180'0040,            // time, mask of layers
  host_timestamp_1 = 0x3180'0044,           // time from the host's record of the swap
  host_timestamp_2 = 0x3180'0048,           // the same
  report_sent = 0x3180'044D,
  report_answered = 0x3180'044E,  // no arguments

  // The host waits for a swap, whose ID is the first argument.
  host_wait_started = 0x3180'0018,  // ID of the last shown swap, whether the call must return immediately
  host_wait_reason = 0x3180'003C,   // reason, see Gexpo::wait_for_swap_with_limit()

  // Frames
  frames_blocked = 0x3180'0134,        // mask of missing conditions, see UnifiedPipeline::can_begin_swap()
  pipe_block_begin = 0x3180'01D5,      // TracedBlock whose registers are written, ID of the swap
  frame_presented = 0x3180'0108,       // upper and lower half of the time
  settings_frame_armed = 0x3180'0214,  // delay in milliseconds
  activity_hold = 0x3180'01C0,         // reason, and whether the hold begins (0xAE5) or ends (0xAF0)
  mode_change_begin = 0x3180'01D9,     // current and wanted RunMode

  // Messages of the display's own controller (display/cpu/frame_controller.cpp)
  controller_message = 0x3180'0174,
  controller_answer = 0x3180'0178,
  controller_event = 0x3180'0140,
  controller_event_received = 0x3180'0144,
  controller_event_arguments = 0x3180'0148,
  controller_frame_info = 0x3180'0184,

  // Brightness
  brightness_changed = 0x3180'0204,
  brightness_applied = 0x3180'0208,
  brightness_scale = 0x3180'020C,
  dimming_step = 0x3180'01C4,

  // Others
  pipe_latencies_1 = 0x3180'0188,
  pipe_latencies_2 = 0x3180'018C,
  pipe_latencies_3 = 0x3180'0190,
  pipe_latencies_4 = 0x3180'0194,
  idle_state = 0x3180'0150,        // value of the property "IdleState"
  panel_wear_begin = 0x3180'01DD,  // number of frames whose wear was added before, seconds that are added now
  link_begin = 0x3180'01F1,
  parameter_begin = 0x3180'01CD,
  block_data_begin = 0x3180'0201,
  debug_information_begin = 0x3180'0211,
};
