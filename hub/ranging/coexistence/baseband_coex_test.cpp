#include "hub/ranging/coexistence/baseband_coex.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string_view>
#include <vector>

#include "common/reader.h"
#include "hub/ranging/log.h"

LogCoalescer* HMX_log_coalescer() { return nullptr; }

namespace {
std::vector<std::string_view> log_formats;
}
KSQ_status _ksq_os_log_write(LogCoalescer*, u8, const char* format, const u8*) {
  log_formats.push_back(format);
  return KSQ_ST_OK;
}

namespace {
struct Sent {
  u32 antennas;
  bool is_on;
  bool operator==(const Sent&) const = default;
};

struct BasebandCoex : testing::Test {
  BasebandCoex() {
    coex.init(
        [](void* test, Bytes packet) {
          BasebandCoex& self = *static_cast<BasebandCoex*>(test);
          const CoexRequestPacket request{Reader(packet).read<u32>()};
          self.sent.push_back({request.antennas, request.is_on != 0});
          return self.status;
        },
        this);
  }
  u32 request(u8 antennas, u8 priority) {
    CoexRequestPacket packet;
    packet.is_on = 1;
    packet.antennas = antennas;
    return coex.requestMitigation(1, priority, packet);
  }
  IoStatus say(char type, u8 is_in_band, u8 result) {
    const u8 packet[] = {static_cast<u8>(type), is_in_band, result, 0};
    return coex.handleBasebandCoexPacket(std::as_bytes(std::span(packet)));
  }
  std::vector<Sent> take() { return std::exchange(sent, {}); }

  BasebandCoexState coex;
  std::vector<Sent> sent;
  IoStatus status = IoStatus::ok;
};

TEST_F(BasebandCoex, AppliesTheNextRequestAfterARelease) {
  const u32 first = request(1, 5), same = request(1, 5), important = request(2, 9);
  EXPECT_EQ(take(), (std::vector<Sent>{{1, true}, {2, true}}));
  EXPECT_EQ(say('b', 1, 0), IoStatus::ok);
  coex.releaseMitigation(1, same);
  EXPECT_EQ(take(), std::vector<Sent>()) << "it never held";
  coex.releaseMitigation(1, important);
  EXPECT_EQ(take(), (std::vector<Sent>{{2, false}, {1, true}}));
  coex.releaseMitigation(1, first);
  EXPECT_EQ(take(), (std::vector<Sent>{{1, false}})) << "though the baseband has not agreed yet";
  EXPECT_EQ(say('b', 1, 0), IoStatus::error) << "nobody has asked";
}

TEST_F(BasebandCoex, ALateRefusalDoesNotAffectTheNextRequest) {
  request(1, 5);
  const u32 important = request(2, 9);
  take();
  EXPECT_EQ(say('b', 1, 2), IoStatus::ok);
  EXPECT_EQ(say('b', 1, 0), IoStatus::ok);
  coex.releaseMitigation(1, important);
  EXPECT_EQ(take(), (std::vector<Sent>{{2, false}, {1, true}}));
}

TEST_F(BasebandCoex, RepeatsTheRequestWhenTheBasebandIsOnAgain) {
  status = IoStatus::offline;
  request(1, 5);
  status = IoStatus::ok;
  take();
  EXPECT_EQ(say('c', 1, 0), IoStatus::ok);
  EXPECT_EQ(take(), (std::vector<Sent>{{1, true}}));
  EXPECT_EQ(say('b', 1, 0), IoStatus::ok);
  EXPECT_EQ(say('c', 0, 133), IoStatus::ok) << "it holds already";
  EXPECT_EQ(say('c', 0, 0), IoStatus::ok);
  EXPECT_EQ(take(), std::vector<Sent>());
  EXPECT_EQ(say('c', 1, 0), IoStatus::ok);
  EXPECT_EQ(take(), (std::vector<Sent>{{1, true}}));
}

TEST_F(BasebandCoex, AcceptsNewRequestsAfterReleasesInAnyOrder) {
  for (int round = 0; round < 10; ++round) {
    std::vector<u32> tickets;
    for (u8 i = 0; i < 24; ++i) tickets.push_back(request(i % 3, static_cast<u8>(i * 7 % 5)));
    EXPECT_EQ(request(1, 1), BasebandCoexState::kNoTicket);
    for (u32 i = 0; i < 24; ++i) {
      ignore(say('b', 1, 0));
      coex.releaseMitigation(1, tickets[i * 5 % 24]);
    }
  }
  EXPECT_NE(request(1, 1), BasebandCoexState::kNoTicket);
}

TEST_F(BasebandCoex, LogsOnlyRequestsThatItSends) {
  const auto logs_request = [](BasebandCoexState& state) {
    log_formats.clear();
    state.requestMitigation(1, 5, {});
    return std::ranges::any_of(log_formats,
                               [](auto format) { return format.find("req-pt1") != format.npos; });
  };
  BasebandCoexState without_baseband;
  EXPECT_TRUE(logs_request(coex));
  EXPECT_FALSE(logs_request(without_baseband));
}
}  // namespace
