// needs: images/hubfw
// Messages about the wearer's motion to the cellular baseband, which selects the ones it needs.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/links/baseband/protocol.h"
#include "hub/motion/core/commands.h"

namespace {
using Payload = soc::Baseband::Payload;

struct MotionMessagesForTheBaseband : testing::Test {
  struct Booted : host::HubMachine {
    explicit Booted(std::string& received) {
      session.image.patches().set('bbOn', 1);
      board.baseband.on_frame = [&received](u8 type, const Payload& payload) {
        if (type == kBasebandMotionAnswer)
          received += payload == Payload{0, 0, 0, 0, 0x40} ? "answer " : "refusal ";
        if (type != kBasebandReport) return;
        received += static_cast<char>(payload.at(10));
        if (payload.size() > 11) received += std::to_string(payload[11]);
        received += ' ';
      };
      board.baseband.switch_on();
      session.boot();
    }
  };
  std::string received_after(u64 milliseconds) {
    machine.session.run_for(milliseconds * soc::kMillisecond);
    return std::exchange(received, {});
  }
  void request_inputs(u8 inputs) { baseband.send_packet(kBasebandMotion, {0x40, inputs, 0}); }

  std::string received;
  Booted machine{received};
  soc::Baseband& baseband = machine.board.baseband;
  host::HubService& motion = machine.driver.service("qvra");
};

TEST_F(MotionMessagesForTheBaseband, AreSentIfSelected) {
  EXPECT_EQ(received_after(100), "B ") << "it is there";
  request_inputs(3);
  EXPECT_EQ(received_after(100), "answer A1 C0 ");
  request_inputs(8);
  EXPECT_EQ(received_after(100), "refusal ");

  const auto override_with = [&](u8 value) {
    const BasebandSignalOverride command{.is_on = true, .value = value};
    EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(command)).status, IoStatus::ok);
  };
  override_with(6);
  EXPECT_EQ(received_after(100), "C129 ");
  baseband.switch_on(false);
  received_after(1);
  for (const u8 value : {2, 3, 4, 7}) {
    override_with(value);
    machine.session.run_for(soc::kMillisecond);
  }
  baseband.switch_on();
  EXPECT_EQ(received_after(100), "B A4 C1 ") << "as after the first start";
  request_inputs(3);
  EXPECT_EQ(received_after(100), "answer A4 C1 ");
}
}  // namespace
