// What the panel's factory has stored about it: a record of fixed places, of which each version knows some.
#pragma once
#include <cstddef>
#include <functional>
#include <span>

#include "common/types.h"

constexpr u32 kLatestEeprom = 2;

u32 eeprom_version(std::span<const std::byte> record);

// In their order, until one is not taken. False: one was not, or the record ends before it.
using TakeEepromField = std::function<bool(const char* key, std::span<const std::byte> value)>;
bool for_each_eeprom_field(std::span<const std::byte> record, const TakeEepromField& take);
