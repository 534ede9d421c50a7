// Reads the display's part of the configuration that is built into the image.
#pragma once
#include <span>
#include <vector>

#include "common/types.h"

class ZLKService;
ZLKService& display_service();

// Reads a property that consists of numbers. Returns how many there are, or 0 if there is no such key.
u32 read_config_u32_array(const char* key, std::span<u32> values);
std::vector<u8> read_config_data(const char* key);  // returns nothing if there is no such key
// Reads a number from a property that is a dictionary.
u32 read_config_number(const char* key, const char* entry, u32 default_value);
