// The heart-rate mode that the host has selected.
#pragma once
#include "sense/heart_rate/protocol.h"

u8 heart_rate_mode();  // returns the mode that the host has selected
