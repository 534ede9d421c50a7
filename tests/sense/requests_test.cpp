// needs: images/sensefw_wx72
// Checks every request of every device: the length of a GET's answer, the data that a SET accepts, and the errors of
// both.
#include <gtest/gtest.h>

#include <algorithm>

#include "host/sense/machine.h"

namespace {
using Bytes = host::SensingHost::Bytes;

constexpr u16 kNone = 0xFFFF, kVaries = 0xFFFE;

// Lengths do not include the report's number.
struct Request {
  u8 id;
  u16 answer;               // length; kNone: there is no GET
  u16 least = 0, most = 0;  // lengths; 0: there is no SET
  Bytes good = {};          // a valid value to set; empty: the current value
  Bytes wrong = {};
  IoStatus refusal = IoStatus::error;
};

constexpr IoStatus kBadArgument = IoStatus::bad_argument;
const Bytes kClearConfirmation = {0xAA}, kNotClear = {0};

const std::vector<Request> kCommon = {{0xD0, kVaries},           {0xD1, 5},      {0xD2, 12},
                                      {0xD5, 1, 1, 1, {0}, {2}}, {0xD6, 12},     {0xD7, 9},
                                      {0xD8, kNone, 2, 2},       {0xD9, kVaries}};

const std::vector<Request> kService = {
    {0x61, 56, 1, 1, kClearConfirmation, kNotClear, kBadArgument},
    {0x63, 36, 1, 1, kClearConfirmation, kNotClear, kBadArgument},
    {0x64, 140, 1, 1, kClearConfirmation, kNotClear, kBadArgument},
    {0x65, 204, 1, 1, kClearConfirmation, kNotClear, kBadArgument},
    {0x66, 308, 1, 1, kClearConfirmation, kNotClear, kBadArgument},
    {0x67, 100, 1, 1, kClearConfirmation, kNotClear, kBadArgument},
    {0x68, 72, 1, 1, kClearConfirmation, kNotClear, kBadArgument},
    {0x69, 38, 1, 1, kClearConfirmation, kNotClear, kBadArgument},
    {0x6F, 1, 1, 1, {0}, {2}},
    {0x90, 1, 1, 1},
    {0x91, 16, 14, 14, {}, Bytes(14, 1), kBadArgument},
    {0x92, 1, 1, 1, {1}},
    {0x94, 20},
    {0x95, kNone, 15, 15},
    {0xB0, kNone, 7, 7},
    {0xB4, kNone, 1, 1, {kOptical}},
    {0xC0, 2, 3, 3, {0, 0, 0}},
    {0xC1, 1, 1, 1, {2}, {3}},
};

const std::vector<Request> kHeartRate = {
    {0x00, 1, 1, 1},
    {0x01, 2, 2, 2, {7, 1}},
    {0x04, 1, 1, 1, {0}, {2}, kBadArgument},
    {0x05, 1, 1, 1, {0}, {2}, kBadArgument},
    {0x06, 1, 1, 1, {3}, {4}, kBadArgument},
    {0x07, 8, 4, 4, {1, 5, 50, 3}, {2, 5, 50, 3}, IoStatus::not_permitted},
    {0x0B, 8, 8, 8, {0x02, 0x80, 0, 0, 1, 0, 0, 0}, {3, 0, 0, 0, 0, 0, 0, 0}},
    {0x0E, 1, 1, 1, {1}, {2}, kBadArgument},
    {0x20, 1, 1, 1, {200}},
    {0x22, 1, 1, 1, {1}, {2}, kBadArgument},
    {0x23, 2, 1, 2, {1, 1}, {2, 0}},
    {0x30, 1, 1, 1, {1}, {2}, kBadArgument},
    {0x31, 2, 2, 2, {0, 1}, {1, 1}, kBadArgument},
    {0x33, 1, 1, 1, {8}, {9}, kBadArgument},
    {0x32, kVaries, 1, 33, {2, 7, 0}, {1, 8}, kBadArgument},
    {0x34, kVaries, 1, kVaries},
    {0x35, kVaries, 1, 89},
    {0x36, 1, 1, 1, {16}, {17}, kBadArgument},
    {0x37, 32, 1, kVaries, {1, 0, 7}, {1, 0, 8}, kBadArgument},
    {0x38, 32, 1, kVaries, {1, 0, 1}, {1, 0, 2}, kBadArgument},
    {0x39, 32, 1, kVaries, {1, 0, 15}, {1, 0, 16}, kBadArgument},
    {0x3A, 80, 1, kVaries},
    {0x60, 9, 1, 9, Bytes(9, 1), {2}},
    {0x68, 112, 1, 1, kClearConfirmation, kNotClear},
    {0x69, 10, 1, 1, kClearConfirmation, kNotClear},
    {0x6A, 16, 1, 1, kClearConfirmation, kNotClear},
    {0x6B, 3, 3, 3, {1, 2, 4}, {3, 2, 4}},
    {0x70, 3, 3, 3},
    {0x72, 3, 1, 3, {1, 1, 1}, {2}},
    {0x78, 2, 1, 2, {1, 1}, {2}},
    {0x7A, 1},
    {0x80, 2, 2, 2, {44, 1}},
    {0x81, 9, 1, 1, kClearConfirmation, kNotClear},
    {0x82, 1, 1, 1, {1}},
    {0x83, 1, 1, 1, {2}},
    {0x84, 8, 8, 8, {1, 0, 2, 0, 3, 0, 0, 0}},
    {0x85, 4, 4, 4, {1, 2, 3, 4}},
    {0x86, 2, 2, 2, {1, 2}},
    {0x87, 1, 1, 1, {99}},
    {0x88, 13, 13, 13},
    {0x89, 13, 1, 13, {1, 1, 1, 2, 2, 2, 2, 2, 1, 1, 1, 1, 1}, {2}},
    {0x8A, 1, 1, 1, {1}, {2}},
    {0x8B, 2, 2, 2, {3, 4}},
    {0x8C, 73, 1, 1, kClearConfirmation, kNotClear},
    {0x8D, 3, 3, 3, {1, 2, 0}},
    {0x8E, 1, 1, 1, {2}},
    {0x8F, 4, 1, 4, {1, 2, 2, 2}, {2}},
    {0x90, 2, 2, 2, {0, 0}, {6, 0}, kBadArgument},
    {0x91, 2, 1, 1, kClearConfirmation, kNotClear},
    {0x92, 18, 18, 18},
    {0x93, 6, 6, 6, {1, 2, 3, 4, 5, 6}},
    {0x94, 1, 1, 1, {1}},
    {0x95, 2, 1, 2, {41, 42}},
    {0x96, 6, 6, 6, {1, 2, 3, 4, 5, 6}},
    {0x97, 6, 6, 6, {6, 5, 4, 3, 2, 1}},
    {0x98, 1, 1, 1, {1}},
    {0x99, 2, 2, 2, {5, 6}},
    {0x9A, 1, 1, 1, {1}, {2}},
    {0x9C, 9, 9, 9, {60, 1, 2, 3, 4, 5, 6, 7, 0}},
    {0x9D, 6, 6, 6, {1, 2, 3, 4, 5, 6}},
    {0x9E, 4, 4, 4},
    {0xA0, 33, 1, kVaries, kClearConfirmation, kNotClear, kBadArgument},
    {0xB0, 24},
    {0xF0, 18},
};

const std::vector<Request> kSkinContact = {
    {0x00, 1, 1, 1},
    {0x20, 1, 1, 1, {200}},
    {0x30, 1, 1, 1, {4}, {5}},
    {0x60, 2, 1, 2, {2, 2}, {3}},
    {0x61, 1, 1, 1, {3}, {4}},
    {0x64, 1, 1, 1, {1}, {2}},
    {0x65, 3, 3, 3, {1, 5, 0}, {1, 0, 0}},
    {0x66, 1, 1, 1, {1}, {2}},
    {0x67, 1, 1, 1, {1}, {2}},
    {0x68, 1, 1, 1, {1}, {2}},
    {0x69, 1, 1, 1, {1}, {2}},
    {0x6A, 1, 1, 1, {2}},
    {0xA0, 16},
    {0xE0,
     28,
     28,
     28,
     {0, 1, 0, 0, 0, 2, 0, 0, 1, 2, 3, 4, 9, 0, 0, 0, 8, 0, 0, 0, 7, 0, 0, 0, 6, 0, 0, 0},
     Bytes(28)},
    {0xF0, 10},
};

const std::vector<Request> kSlowMeasurements = {
    {0x00, 1, 1, 1},
    {0x20, 1, 1, 1, {200}},
    {0x24, 2, 1, 2, {1, 1}, {2}},
    {0x90, 2, 2, 2, {0, 5}, {2, 5}},
    {0x92, 16},
    {0x93, 0, 9, 9, Bytes(9), {2, 0, 0, 0, 0, 0, 0, 0, 0}},
    {0x94, 8, 8, 8, {0, 0, 1, 0, 0, 0, 2, 0}},
    {0x95, 24, 24, 24},
    {0x96, 1, 1, 1, {1}, {2}},
    {0xF0, 10},
};

// Requests of the optical device. Those that access the front end require direct mode and are in `kFrontEnd`.
const std::vector<Request> kOpticalCore = {
    {0x00, 1, 1, 1, {0}, {3}},
    {0x01, 1, 1, 1, {0}, {4}},
    {0x03, 253, 1, 1, kClearConfirmation, kNotClear, kBadArgument},
    {0x04, 1280, 1, 1, kClearConfirmation, kNotClear, kBadArgument},
    {0x05, 4, 4, 4, {1, 2, 3, 4}, {0, 0, 0, 0x10}},
    {0x06, 4, 4, 4, {1, 2, 3, 4}, {0, 0, 0, 0x10}},
    {0x07, 2, 1, 1, {0}, {2}},
    {0x09, 1, 1, 1, {1}, {2}, kBadArgument},
    {0x20, 1, 1, 1, {200}},
    {0x21, 4, 1, 4, {1, 1, 1, 1}, {2}},
    {0x22, 2, 2, 2, {}, {1, 11}, kBadArgument},
    {0x23, kNone, 0, kVaries, {}, Bytes(271)},
    {0x24, 1, 1, 1, {1}, {2}, kBadArgument},
    {0x25, 3, 2, 2, {}, {2, 1}, kBadArgument},
    {0x26, 1},
    {0x27, kNone, 1, 1, {1}, {1}},
    {0x28, 10, 10, 10, {0, 1, 64, 0, 3, 6, 9, 0, 0, 0}, Bytes(10)},
    {0x29, kNone, 2, 2, {}, {99, 5}},
    {0x2A, 2, 2, 2, {1, 1}},
    {0x3B, 1, 1, 1, {200}},
    {0x3F, 9, 9, 9, {1, 1, 2, 3, 4, 5, 6, 7, 8}, {2, 1, 2, 3, 4, 5, 6, 7, 8}, kBadArgument},
    {0xA0, 57, 1, 1, kClearConfirmation, kNotClear, kBadArgument},
    {0xA1, 1, 1, 1, {0}, {2}, kBadArgument},
    {0xB0, 44, 44, 44, Bytes(44), Bytes(44, 64)},
    {0xB1, 2, 3, 3, {1, 7, 63}, {1, 7, 64}},
    {0xC0, 1, 1, 1, {1}},
    {0xC1, 20, 20, 20},
    {0xC2, 4, 4, 4, {1, 2, 0, 0}},
    {0xC3, 8, 8, 8, {1, 2, 0, 0, 3, 4, 0, 0}},
    {0xC4, 7, 7, 7},
    {0xC5, 7, 7, 7},
    {0xC6, 1, 1, 1, {5}, {6}},
    {0xC7, 4, 1, 4, {3, 3, 3, 1}, {4}},
    {0xF0, 18},
};
const std::vector<Request> kFrontEnd = {
    {0x30, 1, 1, 1, {1}, {2}, kBadArgument},
    {0x31, kNone, 1, 1, {1}, {0}, kBadArgument},
    {0x32, 1, 1, 1, {0}, {2}, kBadArgument},
    {0x33, 2, 2, 2, {0, 2}, {63, 0}},
    {0x66, kVaries, 0, 4, {}, {0, 0x20, 1, 1}, kBadArgument},
    {0x42, 512, 0, 513},
    {0x48, 2, 0, 2, {0, 0}},
    {0x4B, 1, 1, 1, {1}, {2}, kBadArgument},
    {0x50, kVaries, 0, 145, {1, 0, 2, 0, 1}, {9, 0, 1, 0}},
    {0x51, kVaries, 0, 65, {1, 0, 0}, {33, 0}},
    {0x52, 32, 0, 32, {}, {16, 1}},
    {0x53, 32, 0, 32, {}, {16, 1}},
    {0x54, 32, 0, 32, {}, {16, 1}},
    {0x55, 32, 0, 32, {}, {16, 1}},
    {0x56, 32, 0, 32, {}, {16, 1}},
    {0x57, 32, 0, 32, {}, {16, 1}},
    {0x58, 32, 0, 32, {}, {16, 1}},
    {0x59, 32, 0, 32, {}, {16, 1}},
    {0x5A, 32, 0, 32, {}, {16, 1}},
    {0x5B, 32, 0, 32, {}, {16, 1}},
    {0x5C, 32, 0, 32, {}, {16, 1}},
    {0x5D, 32, 0, 32, {}, {16, 1}},
    {0x5E, 32, 0, 32, {}, {16, 1}},
    {0x5F, 32, 0, 32, {}, {16, 1}},
    {0x60, 32, 0, 32, {}, {16, 1}},
    {0x61, 32, 0, 32, {}, {16, 1}},
    {0x62, 32, 0, 32, {}, {15, 4}},
    {0x63, 1, 0, 1, {1}, {2}, kBadArgument},
    {0x64, 144, 18, 18, Bytes(18), Bytes(18, 8), kBadArgument},
    {0x65, kNone, 0, 516, {0, 0x20, 1, 0, 0, 0}, {7, 0x20, 1, 0, 0, 0}},
    {0x67, 1, 1, 1},
    {0x68, 1, 1, 1, {3}, {4}},
    {0x69, 2, 2, 2, {1, 2}, {2, 0}},
    {0x6A, 2, 2, 2, {1, 1}, {2, 0}},
    {0x6B, 1, 1, 1, {0}, {2}, kBadArgument},
    {0x6C, 124, 1, 1, kClearConfirmation, kNotClear, kBadArgument},
    {0x6D, 2, 2, 2, {1, 1}, {2, 0}, kBadArgument},
    {0x6E, 1, 1, 1, {15}, {16}, kBadArgument},
    {0x6F, 9, 3, 5},
    {0x70, kNone, 3, 3},
};

const std::vector<Request> kSlowChannel = {
    {0x00, 1, 1, 1},
    {0x02, 1, 0, kVaries, {}, {0}, IoStatus::unsupported},
    {0x03, 1, 0, kVaries, {}, {0}, IoStatus::unsupported},
    {0x05, 9},
    {0x06, 19, 1, 1, kClearConfirmation, kNotClear, kBadArgument},
    {0x07, 1, 0, kVaries, {}, {0}, IoStatus::unsupported},
    {0x08, 2, 0, kVaries, {}, {1, 0}, IoStatus::unsupported},
    {0x09, 1, 0, kVaries, {}, {0}, IoStatus::unsupported},
    {0x0A, kNone, 2, 2, {}, {4, 0}, kBadArgument},
    {0x0B, 1, 1, 1, {3}, {4}, kBadArgument},
    {0x0C, 1, 1, 1, {31}, {32}, kBadArgument},
    {0x20, 1, 1, 1, {200}},
    {0x21, 1, 1, 1, {1}, {2}, kBadArgument},
    {0x24, kNone, 3, 3, {0, 0, 0}},
    {0x30, 1, 1, 1, {1}, {2}, kBadArgument},
    {0x33, kNone, 2, 2, {}, {4, 0}},
    {0x3B, 1, 1, 1, {200}},
    {0x3C, 1, 1, 1, {1}, {2}, kBadArgument},
    {0x49, 1, 1, 1, {1}, {2}, kBadArgument},
    {0x4D, 60, 1, 1, kClearConfirmation, kNotClear, kBadArgument},
    {0x50, kNone, 0, 516},
    {0x51, kVaries, 0, 4},
    {0x52, 1, 1, 1, {0}, {3}, kBadArgument},
    {0x53, 1, 1, 1, {7}, {3}, kBadArgument},
    {0x54, 1, 1, 1, {1}, {3}, kBadArgument},
    {0x55, 1, 1, 1, {3}, {4}, kBadArgument},
    {0x56, 4, 4, 4, {3, 7, 8, 6}, {3, 7, 8, 7}, kBadArgument},
    {0x57, 6, 6, 6, {3, 7, 8, 6, 1, 1}, {3, 7, 8, 7, 1, 1}, kBadArgument},
    {0x58, 2},
    {0x59, 2},
    {0x5A, 1, 1, 1, {1}, {2}, kBadArgument},
    {0x5B, 1, 1, 1, {1}, {2}, kBadArgument},
    {0x5C, 512, 512, 512},
    {0x61, kVaries, 4, 4},
    {0x62, 1, 1, 1, {1}, {2}, kBadArgument},
    {0xA0, 16},
    {0xF0, 14},
};

class Requests : public testing::Test {
 protected:
  Requests() {
    machine.session.boot();
    machine.session.run_until([&] { return host.devices.contains(kOptical); });
    EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
    EXPECT_EQ(host.trigger(kKelsund), IoStatus::ok);
    machine.session.run_for(100 * soc::kMillisecond);
  }

  IoStatus set(CommInterface interface, u8 id, const Bytes& data) {
    const auto answer = host.set(interface, id, data);
    // Only the service device repeats the data of some requests.
    if (interface != kComm) {
      EXPECT_TRUE(answer.data.empty()) << "request " << std::hex << int{id};
    }
    return answer.status;
  }

  void refuses(CommInterface interface, u8 id, const Bytes& data, IoStatus refusal) {
    EXPECT_EQ(set(interface, id, data), refusal) << data.size() << " bytes";
  }

  Bytes check_get(CommInterface interface, const Request& request) {
    const auto answer = host.get(interface, request.id);
    EXPECT_EQ(answer.status, request.answer == kNone ? IoStatus::not_permitted : IoStatus::ok);
    if (request.answer < kVaries) {
      EXPECT_EQ(answer.data.size(), request.answer);
    }
    return answer.data;
  }
  void check_set(CommInterface interface, const Request& request, const Bytes& present) {
    if (!request.most) {
      EXPECT_EQ(set(interface, request.id, {0}), IoStatus::not_permitted);
      return;
    }
    if (request.least) refuses(interface, request.id, Bytes(request.least - 1u), kBadArgument);
    if (request.most != kVaries) refuses(interface, request.id, Bytes(request.most + 1u), kBadArgument);
    const bool can_be_set_back = request.answer == request.most;
    const Bytes& good = request.good.empty() && can_be_set_back ? present : request.good;
    if (!good.empty()) {
      EXPECT_EQ(set(interface, request.id, good), IoStatus::ok);
      if (can_be_set_back) {
        EXPECT_EQ(host.get(interface, request.id).data, good);
      }
    }
    if (!request.wrong.empty()) refuses(interface, request.id, request.wrong, request.refusal);
  }
  void check(CommInterface interface, const std::vector<Request>& requests) {
    for (const Request& request : requests) {
      SCOPED_TRACE(testing::Message()
                   << "interface " << int{interface} << ", request " << std::hex << int{request.id});
      check_set(interface, request, check_get(interface, request));
    }
  }

  host::SensingMachine machine{"sensefw_wx72"};
  host::SensingHost& host = machine.host;
};

TEST_F(Requests, AcceptAndReturnTheSpecifiedData) {
  for (const CommInterface interface : {kComm, kTelurix, kFerrane, kVandrel, kOptical, kKelsund})
    check(interface, kCommon);
  check(kComm, kService);
  check(kTelurix, kHeartRate);
  check(kFerrane, kSkinContact);
  check(kVandrel, kSlowMeasurements);
  check(kOptical, kOpticalCore);
  check(kOptical, kFrontEnd);
  check(kKelsund, kSlowChannel);
}

// The host can override whether the chip monitors its samples for too much light. The first byte of the request says
// whether the override is on, and the second one whether the chip monitors, so the end of the override needs only the
// first byte.
TEST_F(Requests, LightMonitoringOverrideCanBeEndedWithAOneByteRequest) {
  constexpr u8 kMonitoring = 0x48;
  EXPECT_EQ(set(kOptical, kMonitoring, {1, 1}), IoStatus::ok);
  EXPECT_EQ(set(kOptical, kMonitoring, {0}), IoStatus::ok);
  EXPECT_EQ(host.get(kOptical, kMonitoring).data.at(0), 0);
}

TEST_F(Requests, StoreAnyNonzeroFlagByteAsOne) {
  constexpr u8 kSilentVotes = 0x2A;
  EXPECT_EQ(set(kOptical, kSilentVotes, {5, 0}), IoStatus::ok);
  EXPECT_EQ(host.get(kOptical, kSilentVotes).data, (Bytes{1, 0}));
}

// Probes measure how long certain operations of the firmware take.
TEST_F(Requests, EnableReportsOfFirmwareExecutionTimes) {
  constexpr u8 kSwitch = 0xD8, kOpticalThread = 12, kNoProbe = 14;
  const auto is_probed = [](const host::SensingReport& report) {
    return report.interface == kComm && report.bytes.size() == 18 && report.bytes[0] == kProbe &&
           report.bytes[1] == kOpticalThread;
  };
  const auto reports_in_a_while = [&] {
    host.reports.clear();
    machine.session.run_for(2 * soc::kSecond);
    return std::ranges::count_if(host.reports, is_probed);
  };
  constexpr u8 kMode = 0x00, kVariance = 1;
  EXPECT_EQ(set(kTelurix, kMode, {kVariance}), IoStatus::ok);
  EXPECT_EQ(set(kComm, kSwitch, {1, kNoProbe}), IoStatus::error);
  EXPECT_EQ(reports_in_a_while(), 0);
  EXPECT_EQ(host.set(kComm, kSwitch, {1, kOpticalThread}).data.size(), 2u) << "as long as the request";
  EXPECT_GT(reports_in_a_while(), 0);
}

TEST_F(Requests, WithUnknownNumbersAreUnsupported) {
  const std::vector<std::pair<CommInterface, std::vector<const std::vector<Request>*>>> devices = {
      {kTelurix, {&kHeartRate}},
      {kFerrane, {&kSkinContact}},
      {kVandrel, {&kSlowMeasurements}},
      {kOptical, {&kOpticalCore, &kFrontEnd}},
      {kKelsund, {&kSlowChannel}}};
  for (const auto& [interface, tables] : devices)
    for (u32 id = 0; id < 256; ++id) {
      const auto has = [&](const std::vector<Request>& requests) {
        return std::ranges::find(requests, id, &Request::id) != requests.end();
      };
      if (has(kCommon) || std::ranges::any_of(tables, [&](auto* requests) { return has(*requests); }))
        continue;
      EXPECT_EQ(host.get(interface, static_cast<u8>(id)).status, IoStatus::unsupported)
          << int{interface} << ' ' << std::hex << id;
    }
}
}  // namespace
