// The service of the display, and its part of the built-in configuration
#pragma once
#include <span>
#include <vector>

#include "common/types.h"

class ZLKService;
ZLKService& display_service();

// Returns the number of values, or 0 if there is no such key.
u32 read_config_u32_array(const char* key, std::span<u32> values);
std::vector<u8> read_config_data(const char* key);                          // empty if there is no such key
u32 read_config_number(const char* key, const char* entry, u32 otherwise);  // reads an entry of a dictionary
