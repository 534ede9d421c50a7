// When the radio has to range after an advertisement.
#pragma once
#include <optional>

#include "hub/ranging/supervisor/service_handle.h"

// Ticks of the radio. Nothing: the clocks are not known yet.
std::optional<u64> computeResponderTiming(RhuneSupervisorDelegate& delegate,
                                          const RhuneAdvertisementEvent& event);
std::optional<u64> compute_initiator_timing(RhuneSupervisorDelegate& delegate,
                                            const RhuneAdvertisementEvent& event);
constexpr u32 kResponderUncertainty = 3000;

// For a session that ranges already: it does so again after this advertisement. Whether the radio will be told.
bool sendScheduleUAPCommand(RhuneSupervisorDelegate& delegate, RhuneServiceHandle& radio,
                            const RhuneAdvertisementEvent& event, u16 session);
bool sendScheduleGRUAPCommand(RhuneServiceHandle& radio, u16 session, u8 parameter, u64 start);
