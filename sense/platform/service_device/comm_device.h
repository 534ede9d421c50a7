// The firmware's own device. Through it the host sets up the channel, reads statistics and reaches what the other devices
// do besides their requests.
#pragma once
#include "sense/platform/interfaces/hid_message.h"

bool start_comm_device();

// Answers the host's requests, by each generation's name.
void comm_hid_request_handler(hid_msg* request);
void comm_hid_request_handler_gen2(hid_msg* request);

// Set by images that have another coprocessor behind them. False: it does not listen.
extern bool (*crash_other_coprocessor)(u8 kind);
