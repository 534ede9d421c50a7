// The firmware's own device. Through it the host sets up the channel, reads statistics and reaches what the other devices
// do besides their requests.
#pragma once

bool start_comm_device();
