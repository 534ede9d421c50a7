// What the Bluetooth controller tells of an advertisement, and when the radio has to range after it.
#pragma once
#include <array>
#include <optional>

#include "hub/ranging/supervisor/service_handle.h"

struct RhuneAdvertisementEvent {
  bool is_received;           // from another device; else this one has sent it
  u64 time;                   // microseconds
  u64 address;                // 48 bits, of the sender
  std::array<u8, 27> packet;  // what its maker has put into it: the type, the length and more
  u8 channel;

  bool starts_sharing() const { return packet[0] == 15 && packet[3] == 0x35; }
};

// Ticks of the radio. Nothing: the clocks are not known yet.
std::optional<u64> computeResponderTiming(RhuneSupervisorDelegate& delegate,
                                          const RhuneAdvertisementEvent& event);
std::optional<u64> compute_initiator_timing(RhuneSupervisorDelegate& delegate,
                                            const RhuneAdvertisementEvent& event);
constexpr u32 kResponderUncertainty = 3000;

// For a session that ranges already: it does so again after this advertisement. Whether the radio will be told.
bool sendScheduleUAPCommand(RhuneServiceHandle& radio, u16 session, u64 start);
bool sendScheduleGRUAPCommand(RhuneServiceHandle& radio, u16 session, u8 parameter, u64 start);
