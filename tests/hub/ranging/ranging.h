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
  // Simulates a message of the radio: an event, or the answer to a command.
  void receive_from_radio(const auto& message, bool is_event = true) {
    EmulatedRadioPacket packet{.what = is_event, .body = {}};
    std::memcpy(packet.body, &message, sizeof message);
    EXPECT_EQ(ranging.service().command(kEmulatedRhunePacket, bytes_of(packet)).status, IoStatus::ok);
  }
  // Returns a request for a job whose session starts with a Bluetooth advertisement.
  static ServiceRequest general(u16 ticket,
                                const Ranging::SessionKind& kind = Ranging::kGeneralizedSessionKind) {
    ServiceRequest request = Ranging::initiator_request(ticket, kind);
    request.has_advertisement_trigger = 1;
    request.packet_type = kGeneral;
    return request;
  }
  void range_after_advertisement(const ServiceRequest& request) {
    EXPECT_EQ(ranging.request(request), IoStatus::ok);
    EXPECT_EQ(ranging.start(request.ticket, 0), IoStatus::ok);
    EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral), IoStatus::ok);
    run(150);
  }
  void set_subrate(u16 ticket, u8 subrate) {
    EXPECT_EQ(ranging.service().command(kUpdateSubrate, bytes_of(SubrateRequest{ticket, subrate})).status,
              IoStatus::ok);
  }
  auto subrate_report_count() const {
    return std::ranges::count(ranging.others, HostReportKind::subrate, &RhuneHostReport::kind);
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
