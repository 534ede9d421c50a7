#include <gtest/gtest.h>

#include <deque>
#include <string>
#include <vector>

#include "kernel/host/management.h"
#include "kernel/host/route_table.h"
#include "kernel/native/stopped.h"
#include "kernel/power/power.h"

namespace {
// Records the kernel functions that the messages trigger.
std::string story;
template <typename... Values>
void tell(const char* what, Values... values) {
  story += what;
  ((story += ' ' + std::to_string(values)), ...);
  story += "; ";
}
std::string take_story() { return std::exchange(story, ""); }

std::deque<u64> queue, sent;
std::vector<u32> map;  // map of the image's endpoints
}  // namespace

KSQ_status _ksq_mbi_endpoint_start(_ksq_endpoint_handle endpoint) {
  return tell("start", endpoint), KSQ_ST_OK;
}
KSQ_status _ksq_mbi_endpoint_stop(_ksq_endpoint_handle endpoint) { return tell("stop", endpoint), KSQ_ST_OK; }
void _ksq_mbi_route_start_mapped(u32, u32 index, u32 bits) { tell("start-map", index, bits); }
void _ksq_mbi_route_wake_senders(u32) { tell("wake"); }
u32 _ksq_mbi_route_map_words(u32) { return static_cast<u32>(map.size()); }
u32 _ksq_mbi_route_map_word(u32, u32 index) { return map.at(index); }
KSQ_status KSQ_mbi_endpoint_send_msg(_ksq_endpoint_handle, u64 message, u32) {
  sent.push_back(message);
  return KSQ_ST_OK;
}
KSQ_status KSQ_mbi_endpoint_receive_msg(_ksq_endpoint_handle, u64* message, u32) {
  if (queue.empty()) return KSQ_ST_EMPTY;
  *message = queue.front();
  queue.pop_front();
  return KSQ_ST_OK;
}
KSQ_status _ksq_event_source_signal(KSQ_event_source*) { return tell("signal"), KSQ_ST_OK; }
void _ksq_power_request_local_state(u32 state) { tell("request", state); }
void _ksq_power_hold_update(bool take) { tell("hold", take); }
void _ksq_power_host_state_changed(u32, u32 state, ManagementEndpointState*) { tell("host", state); }

namespace {
class MessageHandlersTest : public testing::Test {
 protected:
  MessageHandlersTest() {
    story.clear();
    queue.clear();
    sent.clear();
    map = {0x8000'001F, 0, 0x0080'07FF};
  }

  void serve(u64 word) {
    queue.push_back(word);
    EXPECT_EQ(_ksq_mgmt_serve(&record), 0u);
  }
  std::string reason_to_stop(u64 word) {
    try {
      serve(word);
    } catch (const Stopped& stopped) {
      return stopped.what();
    }
    return "";
  }

  ManagementEndpointState record;
};

TEST_F(MessageHandlersTest, InterruptHandlerDefersSomeMessagesToAThread) {
  struct Case {
    u64 word;
    bool handled;
    const char* story;
  };
  constexpr Case cases[] = {
      {0x000F'FFFF'FFFF'FFFF, true, ""},
      {0x0010'0000'0000'0000, false, "signal; "},
      {0x0030'0000'1234'5678, false, "signal; "},
      {0x0050'0020'0000'0002, true, "start 32; "},
      {0x0050'0021'0000'0001, true, "stop 33; "},
      {0x0050'0020'0000'0003, true, ""},
      {0x0050'0020'0000'0000, true, ""},
      {0x0060'0000'0000'0000, true, "request 1; "},
      {0x0060'0000'0000'0001, true, "request 3; "},
      {0x0060'0000'0000'0002, true, "request 3; "},
      {0x0060'0000'0000'0201, true, "request 8; "},
      {0x0060'0000'0000'0003, true, "request 4; "},
      {0x0060'0000'0000'0203, true, "request 5; "},
      {0x0060'0000'0000'0010, true, "request 32; "},
      {0x0060'0000'0000'0020, true, "request 33; "},
      {0x0060'0000'0000'0077, true, "request 0; "},
      {0x0070'0000'0000'0020, true, ""},
      {0x0090'0000'0000'0000, false, "signal; "},
      {0x00A0'0000'0000'0000, true, "hold 1; "},
      {0x00A0'0000'0000'0005, true, "hold 0; "},
      {0x00B0'0000'0000'0020, true, "host 33; "},
      {0x00E0'0000'0000'0000, false, "signal; "},
      {0x00F0'0000'0000'0000, true, ""},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(_ksq_mgmt_receive(&record, c.word), c.handled) << std::hex << c.word;
    EXPECT_EQ(take_story(), c.story) << std::hex << c.word;
  }
}

TEST_F(MessageHandlersTest, ExchangesTheEndpointMaps) {
  record.state = kHelloSent;
  serve(0x0020'0003'000C'000C);
  EXPECT_EQ(record.state, kExchangingEndpointMaps);
  EXPECT_EQ(record.host_options, 3u);
  EXPECT_EQ(sent, std::deque<u64>({0x0080'0000'8000'001F}));

  serve(0x0080'0000'0000'0007);
  EXPECT_EQ(take_story(), "start-map 0 6; ");  // the received map 7 without the bit of endpoint 0
  // Words of the endpoint map that contain no endpoint are not sent.
  EXPECT_EQ(sent.back(), 0x0088'0002'0080'07FFu);
  serve(0x0088'0002'0080'07FF);
  EXPECT_EQ(take_story(), "start-map 2 8390655; wake; ");
  EXPECT_EQ(record.state, kManagementRunning);
  EXPECT_EQ(sent.size(), 2u);

  serve(0x0080'0001'0000'0001);  // beyond the end of the map
  EXPECT_EQ(sent.back(), 0x0088'0000'0000'0000u);
}

TEST_F(MessageHandlersTest, IgnoresUnexpectedEndpointMaps) {
  for (const ManagementState state : {kManagementIdle, kHelloSent}) {
    record.state = state;
    serve(0x0088'0000'0000'001F);
    EXPECT_EQ(record.state, state);
    EXPECT_EQ(take_story(), "");
  }
}

TEST_F(MessageHandlersTest, AnswersEchoRequests) {
  serve(0x003F'FFFF'1234'5678);
  EXPECT_EQ(sent, std::deque<u64>({0x0040'0000'1234'5678}));
  serve(0x0010'0000'0000'0000);
  EXPECT_EQ(take_story(), "request 33; ");
}

TEST_F(MessageHandlersTest, StopsTheImageOnInvalidMessages) {
  EXPECT_EQ(reason_to_stop(0x0020'0001'000D'000C), "MGMT msg=0x200001000d000c st=8000000b");
  EXPECT_EQ(record.state, kVersionRefused);
  EXPECT_EQ(record.host_options, 0u);
  EXPECT_EQ(reason_to_stop(0x0020'0000'000C'000D), "MGMT msg=0x200000000c000d st=8000000b");
  EXPECT_EQ(reason_to_stop(0x0040'0000'0000'0001), "MGMT msg=0x40000000000001 st=80000003");
  for (const u64 type : {9, 12, 13, 14})
    EXPECT_NE(reason_to_stop(type << 52).find(" st=8000000b"), std::string::npos);
}
}  // namespace
