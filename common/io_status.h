// Status codes of the applications' services. Hosts receive the same values.
#pragma once
#include "common/types.h"

enum class [[nodiscard]] IoStatus : u32{
    ok = 0,
    unknown = 0xE000'0001,
    error = 0xE000'02BC,
    no_memory = 0xE000'02BD,
    no_resources = 0xE000'02BE,
    no_device = 0xE000'02C0,
    not_privileged = 0xE000'02C1,
    bad_argument = 0xE000'02C2,
    locked = 0xE000'02C4,
    exclusive_access = 0xE000'02C5,
    wrong_magic = 0xE000'02C6,
    unsupported = 0xE000'02C7,
    no_mapping = 0xE000'02C9,
    incomplete = no_mapping,    // result of an incomplete transfer
    inconsistent = no_mapping,  // result for a packet with an inconsistent header
    io_error = 0xE000'02CA,
    not_writable = 0xE000'02CF,
    misaligned = 0xE000'02D0,
    invalid_image = 0xE000'02D1,
    driver_failed = 0xE000'02D4,
    busy = 0xE000'02D5,
    timed_out = 0xE000'02D6,
    offline = 0xE000'02D7,
    not_ready = 0xE000'02D8,
    not_attached = 0xE000'02D9,
    no_space = 0xE000'02DB,
    not_permitted = 0xE000'02E2,
    not_running = 0xE000'02E3,
    too_long = 0xE000'02E1,
    wrong_timebase = 0xE000'02E6,
    underrun = 0xE000'02E7,
    no_data = 0xE000'02E0,
    overrun = 0xE000'02E8,
    device_error = 0xE000'02E9,
    aborted = 0xE000'02EB,
    not_responding = 0xE000'02ED,
    not_found = 0xE000'02F0,
};

constexpr void ignore(IoStatus) {}
