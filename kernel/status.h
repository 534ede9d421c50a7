// Status codes of the kernel. Errors have bit 31 set; other values except 0 are informative.
#pragma once
#include "common/types.h"

enum [[nodiscard]] KSQ_status : u32{
    KSQ_ST_OK = 0,
    // No thread was waiting. As the status of a semaphore: it is neither signalled nor waited on.
    KSQ_ST_NOTHING_TO_DO = 0x20001,
    KSQ_ST_ALREADY_OWNED = 0x20002,  // the caller already held the lock, and must not unlock it for this call
    KSQ_ST_SIGNALLED = 0x20003,
    KSQ_ST_HAS_WAITERS = 0x20004,
    KSQ_ST_INVALID = 0x80000001,  // invalid argument, or not allowed in this context
    KSQ_ST_MISALIGNED = 0x80000002,
    KSQ_ST_NOT_SUPPORTED = 0x80000003,
    KSQ_ST_TOO_SMALL = 0x80000004,
    KSQ_ST_NO_MEMORY = 0x80000005,
    KSQ_ST_EMPTY_MAILBOX = 0x80000005,
    KSQ_ST_BUSY = 0x80000006,
    KSQ_ST_NOT_READY = 0x80000007,
    KSQ_ST_NO_DEVICE = 0x80000008,
    KSQ_ST_IN_USE = 0x80000009,
    KSQ_ST_MAPPING_FAILED = 0x8000000A,
    KSQ_ST_UNKNOWN_STATE = 0x8000000A,
    KSQ_ST_BAD_STATE = 0x8000000B,
    KSQ_ST_NOT_FOUND = 0x8000000C,
    KSQ_ST_EXISTS = 0x8000000D,
    KSQ_ST_FULL = 0x8000000E,
    KSQ_ST_TIMED_OUT = 0x8000000F,
    KSQ_ST_EMPTY = 0x80000010,
    KSQ_ST_NO_KEY = 0x80000012,
    KSQ_ST_WAIT_ABORTED = 0x80020011,
};

constexpr bool KSQ_ST_IS_ERROR(KSQ_status status) { return static_cast<u32>(status) >> 31; }

// Explicitly ignores a status.
constexpr void ignore(KSQ_status) {}
