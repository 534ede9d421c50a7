#include "sense/platform/interfaces/hid_requests.h"

#include <gtest/gtest.h>

#include <vector>

namespace {
using Bytes = std::vector<u8>;

u16 setting;
u8 flags[3];
bool is_idle;
u32 cleared;

struct [[gnu::packed]] Pair {
  u8 first;
  u16 second;
};
Pair pair;
IoStatus set_pair(const Pair& value) {
  pair = value;
  return value.first ? IoStatus::ok : IoStatus::not_ready;
}
IoStatus echo(Writer& answer) {
  answer.write(pair);
  return pair.first == 9 ? IoStatus::error : IoStatus::ok;
}
IoStatus count(std::span<const u8> data) {
  setting = static_cast<u16>(data.size());
  return IoStatus::ok;
}
IoStatus while_idle() { return is_idle ? IoStatus::ok : IoStatus::busy; }

constexpr HidRequest kBaseRows[] = {
    {0x01, reads(setting), writes(setting)},
    {0x02, reads(flags), writes_each(flags, 1)},
    {0x03, reads<echo>(), writes<set_pair>(), while_idle},
    {0x07, reads(setting)},
};
constexpr HidRequests kBase{kBaseRows};
constexpr HidRequest kRequestTable[] = {
    {0x01, reads(setting), writes(setting, 300, IoStatus::bad_argument), nullptr, kRequestLengthForSet},
    {0x04, reads(setting), clears_if_confirmed<[] { ++cleared; }>()},
    {0x05, {}, writes<count>()},
    {0x08, {}, writes(is_idle, 1), nullptr, kRequestLengthForSetOfWrongLength},
    {0x09, {}, writes(is_idle, 1), nullptr, kRequestLengthForRefusedSet},
    unsupported_request(0x07),
};
constexpr HidRequests kRequests{kRequestTable, &kBase};

TEST(HidRequests, AreValidatedAndAnsweredForEachReport) {
  struct Case {
    u8 type;
    Bytes report, answer;
    IoStatus status = IoStatus::ok;
  };
  setting = 7;
  for (const Case& c :
       std::initializer_list<Case>{{kHidGet, {0x01}, {0x01, 7, 0}},
                                   {kHidSet, {0x01, 0x2C, 1}, {0x01, 0x2C, 1}},
                                   {kHidSet, {0x01, 0x2D, 1}, {0x01, 0x2D, 1}, IoStatus::bad_argument},
                                   {kHidSet, {0x01, 1}, {0x01, 1}, IoStatus::bad_argument},
                                   {kHidGet, {0x01}, {0x01, 0x2C, 1}},
                                   {kHidSet, {0x02, 1, 2, 1}, {0x02}, IoStatus::error},
                                   {kHidGet, {0x02}, {0x02, 1, 0, 1}},
                                   {kHidSet, {0x02, 0}, {0x02}},
                                   {kHidGet, {0x02}, {0x02, 0, 0, 1}},
                                   {kHidSet, {0x02}, {0x02}, IoStatus::bad_argument},
                                   {kHidSet, {0x03, 1, 2, 3}, {0x03}, IoStatus::busy},
                                   {kHidSet, {0x04, 0xAB}, {0x04}, IoStatus::bad_argument},
                                   {kHidSet, {0x04, 0xAA}, {0x04}},
                                   {kHidGet, {0x05}, {0x05}, IoStatus::not_permitted},
                                   {kHidSet, {0x05, 1, 2, 3, 4}, {0x05}},
                                   {kHidGet, {0x01}, {0x01, 4, 0}},
                                   {kHidGet, {0x06}, {0x06}, IoStatus::unsupported},
                                   {kHidGet, {0x07}, {0x07}, IoStatus::unsupported},
                                   {kHidSet, {0x08, 1, 2}, {0x08, 1, 2}, IoStatus::bad_argument},
                                   {kHidSet, {0x08, 2}, {0x08}, IoStatus::error},
                                   {kHidSet, {0x09, 1, 2}, {0x09, 1, 2}, IoStatus::bad_argument},
                                   {kHidSet, {0x09, 2}, {0x09, 2}, IoStatus::error},
                                   {kHidSet, {0x09, 1}, {0x09}},
                                   {0x82, {0x01}, {0x01}, IoStatus::unsupported}}) {
    SCOPED_TRACE(testing::PrintToString(c.report));
    Bytes message(1692, 0xA7);
    const HidHeader request{.type = HidMessageType{c.type}, .length = static_cast<u16>(c.report.size())};
    std::memcpy(message.data(), &request, sizeof request);
    std::ranges::copy(c.report, message.begin() + sizeof request);
    const u32 length = answer_hid_request(kRequests, message, sizeof request + request.length);
    const HidHeader answer = hid_header(message);
    EXPECT_EQ(answer.status, c.status);
    EXPECT_EQ(answer.length + sizeof answer, length);
    EXPECT_EQ(Bytes(message.begin() + sizeof answer, message.begin() + length), c.answer);
  }
  EXPECT_EQ(cleared, 1u);
}

TEST(HidRequests, IgnoreDataBeyondTheEndOfTheMessage) {
  Bytes message(1692, 0xA7);
  const HidHeader request{.type = kHidSet, .length = 5};
  std::memcpy(message.data(), &request, sizeof request);
  message[8] = 0x05;
  setting = 0;
  EXPECT_EQ(answer_hid_request(kRequests, message, 12), 9u);
  EXPECT_EQ(setting, 0);
}
}  // namespace
