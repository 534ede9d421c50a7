// Requests of the host to the optical device about gain control and its data.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

extern const HidRequests kGainRequests;  // refers to kCommonRequests for further requests
