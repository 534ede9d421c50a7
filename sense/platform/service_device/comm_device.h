// The firmware's own device. The host uses it to set up the channel, to read statistics, and to call functions of other
// devices, such as hid_device::set_value and hid_device::trigger.
#pragma once
#include "sense/platform/interfaces/hid_message.h"

bool start_comm_device();

// Answer the host's requests; one function for each generation.
void comm_hid_request_handler(hid_msg* request);
void comm_hid_request_handler_gen2(hid_msg* request);

// Set by images with a second coprocessor. Returns false if that coprocessor does not respond.
extern bool (*crash_other_coprocessor)(u8 kind);
