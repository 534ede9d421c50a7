// The devices of the display coprocessor that other coprocessors do not have.
#pragma once
#include <array>

#include "kernel/drivers/mailboxes/mailbox.h"
#include "kernel/drivers/power/dev_pmgr.h"

// Mailboxes to the system management controller (inbox2, outbox2) and to the always-on processor (inbox3, outbox3).
extern Mailbox KSQ_dev_wrapper_iop_inbox2, KSQ_dev_wrapper_iop_outbox2;
extern Mailbox KSQ_dev_wrapper_iop_inbox3, KSQ_dev_wrapper_iop_outbox3;

// Windows to registers that other files access directly.
extern KSQ_dev_handle power_hook_window, power_control_window, comms_window, wake_timer_window;
extern KSQ_dev_handle dsi_host_window, dsi_phy_window, dsi_queue_window, panel_control_window;
extern KSQ_dev_handle display_pipe_window;

extern const std::array<u32, 5> display_pipe_lines;  // interrupts of the display pipe
extern const u32 display_controller_line;            // interrupt of the processor that shows the frames
extern const u32 panel_processor_line;               // interrupt of the processor that analyses the picture
extern const u32 dsi_host_line, dsi_queue_line;
