// What the host asks the optical device about gain control and what it sees.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

extern const HidRequests kGainRequests;  // then the common ones
