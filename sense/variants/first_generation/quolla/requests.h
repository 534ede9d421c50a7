// The host's requests to the heart-rate device about the measurement that the host describes.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

extern const HidRequests kQuollaRequests;
