// needs: images/sensefw_wx72 images/sensefw_wx73 images/sensefw_wx74 images/sensefw_wx75 images/sensefw_wx76
// A host that sends random requests to every device at any moment: while the firmware starts, while the host itself
// sleeps, and while chips and the other coprocessor restart. No request that the firmware accepts may stop it.
#include <gtest/gtest.h>

#include <random>

#include "host/sense/machine.h"
#include "soc/append.h"

namespace {
using Bytes = host::SensingHost::Bytes;

class AnyHost {
 public:
  AnyHost(const std::string& image, u32 seed) : machine_(image), random_(seed) {}

  void run(u32 steps) {
    machine_.session.boot();
    for (u32 i = 0; i < steps; ++i) {
      if (one_of(40)) trigger_event();
      if (one_of(8))
        change_device();
      else
        send_request();
      machine_.session.run_for(one_of(30) ? random_() % (300 * soc::kMillisecond)
                                          : random_() % (3 * soc::kMillisecond));
    }
    machine_.session.run_for(soc::kSecond);  // gives the host and all chips time to wake up
    EXPECT_EQ(machine_.host.get(kComm, 0xD1).status, IoStatus::ok);
  }

 private:
  bool one_of(u32 many) { return random_() % many == 0; }
  u8 byte() { return static_cast<u8>(one_of(4) ? random_() : random_() % 4); }
  CommInterface any_interface() { return static_cast<CommInterface>(random_() % kCommInterfaceCount); }

  void send(u8 interface, u8 type, const Bytes& report) {
    Bytes message;
    soc::append(message, HidHeader{.type = HidMessageType{type}, .length = static_cast<u16>(report.size())});
    message.insert(message.end(), report.begin(), report.end());
    machine_.host.send_packet(0x11, interface, 0, message);
  }

  // Returns whether a request may stop the firmware legitimately: the host is responsible for the addresses that it
  // sends, and two requests exist to stop the firmware.
  static bool is_dangerous(CommInterface interface, u8 report) {
    constexpr u8 kStrict = 0x6F, kRing = 0x91, kCrash = 0x93, kTransfer = 0x95;
    return interface == kComm &&
           (report == kStrict || report == kRing || report == kCrash || report == kTransfer);
  }

  // Sends requests that are usually accepted and have large effects: changes of modes, tests of an algorithm or of
  // gains, direct access to chips.
  void request_large_changes() {
    const u8 client = static_cast<u8>(random_() % 28), number = static_cast<u8>(random_() % 16);
    switch (random_() % 8) {
      case 0:
        send(kOptical, kHidSet, {0x28, u8(one_of(2)), client, 0, 1, 3, 6, 9, byte(), byte(), byte()});
        break;
      case 1: send(kOptical, kHidSet, {0xB1, u8(one_of(4)), u8(random_()), number}); break;
      case 2: {
        Bytes settings{0xB0, number};
        for (u32 i = 0; i < 43; ++i) settings.push_back(byte());
        send(kOptical, kHidSet, settings);
        break;
      }
      case 3: send(kOptical, kHidSet, {0x22, u8(one_of(2)), u8(number % 11)}); break;
      case 4: send(kOptical, kHidSet, {0x30, u8(one_of(4))}); break;
      case 5: send(kKelsund, kHidSet, {0x00, u8(2 * one_of(2))}); break;
      default: send(one_of(3) ? kVandrel : one_of(2) ? kFerrane : kTelurix, kHidSet, {0x00, number}); break;
    }
  }

  void send_request() {
    if (one_of(4)) {
      request_large_changes();
      return;
    }
    const CommInterface interface = any_interface();
    const u8 report = one_of(4) ? u8{0} : static_cast<u8>(random_());
    if (is_dangerous(interface, report)) return;
    constexpr u8 kLengths[] = {1, 1, 1, 1, 1, 1, 2, 2, 2, 3, 3, 4, 4, 5, 6, 7, 8, 9, 10, 13, 18, 20, 44};
    Bytes message{report};
    const u32 length = kLengths[random_() % std::size(kLengths)];
    const bool is_get = one_of(3);
    for (u32 i = 0; i < length && !is_get; ++i) message.push_back(byte());
    send(interface, is_get ? kHidGet : kHidSet, message);
  }

  // Sets a random property or value of a device, or triggers the device.
  void change_device() {
    constexpr u8 kSetValue = 0xB0, kSetProperty = 0xB2, kTrigger = 0xB4;
    const CommInterface interface = any_interface();
    if (one_of(2)) {
      send(kComm, kHidSet, {kTrigger, interface});
      return;
    }
    const u16 id = static_cast<u16>(random_() % 8 | (one_of(2) ? 0x8000 : 0));
    if (interface == kTouch && id % 8 == 0)
      return;  // this property selects another product, whose glass this firmware does not support
    Bytes message{one_of(4) ? kSetValue : kSetProperty, interface};
    soc::append(message, id);
    for (u32 i = 0; i < 4; ++i) message.push_back(byte());
    send(kComm, kHidSet, message);
  }

  void trigger_event() {
    switch (random_() % 6) {
      case 0:
        machine_.second_coprocessor.device_delay = random_() % (40 * soc::kMillisecond);
        machine_.second_coprocessor.restart();
        break;
      case 1: {
        const soc::Time duration = random_() % soc::kSecond;
        machine_.host.sleep_for(duration);
        machine_.session.run_for(duration);
        break;
      }
      case 2:
        machine_.optical_front_end->set_power(false);
        machine_.optical_front_end->set_power(true);
        break;
      case 3: machine_.touch->reset(random_() % (100 * soc::kMillisecond)); break;
      case 4: machine_.skin.reflectance = 0.25 * (random_() % 5); return;
      case 5: machine_.kelsund.wrong_answers = 1; return;
    }
  }

  host::SensingMachine machine_;
  std::mt19937 random_;
};

struct AnyHostTest : testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(, AnyHostTest,
                         testing::Values("sensefw_wx72", "sensefw_wx73", "sensefw_wx74", "sensefw_wx75",
                                         "sensefw_wx76"),
                         [](const auto& info) { return std::string(info.param); });

TEST_P(AnyHostTest, RandomRequestsDoNotStopTheFirmware) {
  constexpr u32 kSteps = 2000;
  AnyHost(GetParam(), 1).run(kSteps);
}
}  // namespace
