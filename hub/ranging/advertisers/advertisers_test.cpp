#include "hub/ranging/advertisers/advertisers.h"

#include <gtest/gtest.h>

#include <vector>

#include "hub/ranging/log.h"

LogCoalescer* HMX_log_coalescer() { return nullptr; }
KSQ_status _ksq_os_log_write(LogCoalescer*, u8, const char*, const u8*) { return KSQ_ST_OK; }

namespace {
std::vector<u8> packet(u8 identifier, u8 count) {
  std::vector<u8> packet(9 + 6 * count);
  packet[0] = identifier;
  packet[1] = count;
  for (u8 i = 0; i < count; ++i) packet[9 + 6 * i] = i + 1;
  return packet;
}
IoStatus set(RhuneAdvertisers& advertisers, const std::vector<u8>& packet) {
  return advertisers.set_allowlist(std::as_bytes(std::span(packet)));
}

TEST(Advertisers, AllowOnlyDevicesInTheHostsList) {
  RhuneAdvertisers advertisers;
  EXPECT_EQ(set(advertisers, packet(0, 24)), IoStatus::ok);
  for (const auto& refused : {packet(0, 25), packet(1, 3), std::vector<u8>{0, 4, 0, 0, 0, 0, 0, 0, 0, 1}})
    EXPECT_EQ(set(advertisers, refused), IoStatus::bad_argument);
  EXPECT_TRUE(advertisers.isInAllowlist(24));
  EXPECT_FALSE(advertisers.isInAllowlist(25));
  EXPECT_EQ(set(advertisers, packet(7, 0)), IoStatus::ok);
  EXPECT_FALSE(advertisers.isInAllowlist(24));
}

TEST(Advertisers, AreBlockedAfterSevenFailedRangingsInTwoSeconds) {
  RhuneAdvertisers advertisers;
  for (u64 strike = 0; strike < 7; ++strike) {
    EXPECT_FALSE(advertisers.isDisallowed(5, strike));
    EXPECT_TRUE(advertisers.disallow(5, strike));
  }
  EXPECT_TRUE(advertisers.isDisallowed(5, 2'000'000));
  EXPECT_FALSE(advertisers.isDisallowed(5, 2'000'001));
  EXPECT_FALSE(advertisers.releaseFromDisallowList(5));
  for (u64 address = 0; address < 25; ++address) EXPECT_TRUE(advertisers.disallow(address, 0));
  EXPECT_FALSE(advertisers.disallow(99, 0));
  EXPECT_TRUE(advertisers.releaseFromDisallowList(3));
  EXPECT_TRUE(advertisers.disallow(99, 0));
}

TEST(Advertisers, StartRangingOnlyIfAllowedAndNotBlocked) {
  constexpr u8 kSharingPacketType = RhuneAdvertisementEvent::kSharingPacketType;
  RhuneAdvertisers advertisers;
  EXPECT_EQ(set(advertisers, packet(0, 3)), IoStatus::ok);
  for (u64 strike = 0; strike < 7; ++strike) EXPECT_TRUE(advertisers.disallow(2, HMX_get_time()));
  const struct {
    u64 address;
    u8 type;
    bool is_filtered;
  } cases[] = {{1, kSharingPacketType, false},
               {1, 14, true},
               {2, kSharingPacketType, true},
               {4, kSharingPacketType, true}};
  for (const auto& [address, type, is_filtered] : cases)
    EXPECT_EQ(advertisers.isAdvertisementFiltered({.address = address, .packet = {type}}), is_filtered)
        << address << ' ' << int{type};
  EXPECT_EQ(set(advertisers, packet(0, 3)), IoStatus::ok);
  EXPECT_FALSE(advertisers.isAdvertisementFiltered({.address = 2, .packet = {kSharingPacketType}}))
      << "a new allowlist ends all blocks";
}
}  // namespace
