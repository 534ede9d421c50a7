// Reads the data that the factory has stored in the panel. The record has fields at fixed positions, which depend on
// its version.
#pragma once
#include <cstddef>
#include <functional>
#include <span>

#include "common/types.h"

constexpr u32 kLatestEepromVersion = 2;

u32 eeprom_version(std::span<const std::byte> record);

using EepromFieldHandler = std::function<bool(const char* key, std::span<const std::byte> value)>;
// Calls `handle` for each field. Stops and returns false if `handle` returns false or if the record is too short.
bool for_each_eeprom_field(std::span<const std::byte> record, const EepromFieldHandler& handle);
