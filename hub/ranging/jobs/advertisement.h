// Computes when the radio has to start ranging after an advertisement.
#pragma once
#include <optional>

#include "hub/ranging/supervisor/service_handle.h"

// These functions return the start in ticks of the radio, or nothing if the clocks are not synchronised yet.
std::optional<u64> computeResponderTiming(RhuneSupervisorDelegate& delegate,
                                          const RhuneAdvertisementEvent& event);
std::optional<u64> compute_initiator_timing(RhuneSupervisorDelegate& delegate,
                                            const RhuneAdvertisementEvent& event);
constexpr u32 kResponderStartUncertainty = 3000;

// These functions schedule further measurements of a running session after an advertisement. They return whether the
// command to the radio was queued.
bool sendScheduleUAPCommand(RhuneSupervisorDelegate& delegate, RhuneServiceHandle& radio,
                            const RhuneAdvertisementEvent& event, u16 session);
bool sendScheduleGRUAPCommand(RhuneServiceHandle& radio, u16 session, u8 parameter, u64 start);
