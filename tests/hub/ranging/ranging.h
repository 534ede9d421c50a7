// Test fixture: a host that requests distances, with the hub and the radio running.
#pragma once
#include <gtest/gtest.h>

#include "host/hub/ranging.h"

using host::Ranging;
using Event = Ranging::Event;

constexpr u8 kSharing = 15, kGeneral = 14;  // types of Bluetooth advertisements that can start a session

struct Booted : host::HubMachine {
  Booted() { session.boot(); }
};

struct RangingTest : testing::Test {
  RangingTest() {  // with the first job, the hub synchronises with the radio's clock
    constexpr u16 kTicket = 99;
    EXPECT_EQ(ranging.request(kTicket), IoStatus::ok);
    run(30);
    EXPECT_EQ(ranging.cancel(kTicket), IoStatus::ok);
    run(1);
    ranging.events.clear();
  }
  void run(u64 milliseconds) { machine.session.run_for(milliseconds * soc::kMillisecond); }
  void range(u16 ticket) {
    EXPECT_EQ(ranging.request(ticket), IoStatus::ok);
    EXPECT_EQ(ranging.start(ticket, 0), IoStatus::ok);
    run(10);
  }
  void allow(const std::vector<u8>& addresses) {
    std::vector<u8> packet(9 + 6 * addresses.size());
    packet[1] = static_cast<u8>(addresses.size());
    for (u32 i = 0; const u8 address : addresses) packet[9 + 6 * i++] = address;
    const std::span<const std::byte> data = std::as_bytes(std::span(packet));
    EXPECT_EQ(ranging.service().set(kAllowlist, data), IoStatus::ok);
  }
  static ServiceRequest general(u16 ticket) {  // a job whose session starts with a Bluetooth advertisement
    ServiceRequest request = Ranging::initiator_request(ticket, Ranging::kGeneralizedSessionKind);
    request.has_advertisement_trigger = 1;
    request.packet_type = kGeneral;
    return request;
  }
  void connect(u64 microseconds_ago = 0) {  // simulates a connection event of the Bluetooth controller
    constexpr u64 kTicksPerMicrosecond = 24;
    struct [[gnu::packed]] {
      u8 id = 3, unused[3] = {};
      u64 time;
      u8 more = 0;
      u16 counter = 100;
    } const event{.time = machine.chip.ticks() - microseconds_ago * kTicksPerMicrosecond};
    EXPECT_EQ(ranging.service().command(kEmulatedBTPacket, bytes_of(event)).status, IoStatus::ok);
    run(10);
  }
  std::vector<Event> events() { return std::exchange(ranging.events, {}); }

  Booted machine;
  Ranging ranging{machine};
};
