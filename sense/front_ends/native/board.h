// Simulates an optical front end's chip in unit tests, with a sequencer and the power pin. The test runs the front end
// on its own thread:
//
//   FrontEndBoard<soc::OrvanePrimary> board(4);            // interrupt line for frames
//   OrvaneFrontEnd front_end(board.sequencer, board.pins);
//   board.serve(front_end);
//   ... board.run_for(soc::kSecond) ...
#pragma once
// needs: kernel/drivers/scm
#include <gtest/gtest.h>

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/drivers/peripherals/dev_pins.h"
#include "kernel/drivers/scm/sequencer.h"
#include "kernel/native/chip.h"
#include "kernel/native/forever.h"
#include "kernel/native/processor.h"
#include "kernel/native/registers.h"
#include "soc/pins.h"
#include "soc/sense/skin.h"
#include "soc/sequencer.h"

template <typename Chip>
class FrontEndBoard : public NativeChip {
  static constexpr u64 kSequencerAddress = 0x1000'0000, kSerialInterfaceAddress = 0x2000'0000,
                       kPinsAddress = 0x3000'0000;
  static constexpr soc::Sequencer::InterruptLines kInterruptLines{0x1'0019, 0x1'001B, 0x1'001D};

 public:
  explicit FrontEndBoard(u32 frame_line, u32 power_pin = 71) {
    native_skip_static_destructors();  // skips the leak check: a sequencer never frees the memory of its channels
    native_start_threads();
    sequencer_model_.connect(link_);
    chip.frame_is_ready = [this, frame_line](bool calls) { sequencer_model_.set_trigger(frame_line, calls); };
    pins_model_.set(sizeof(u32) * power_pin, soc::Pins::kDrivenLowValue);
    pins_model_.output(power_pin) = [this](bool on) { set_chip_power(on); };
    EXPECT_EQ(_ksq_dev_control(&serial_, KSQ_DEV_INIT), KSQ_ST_OK);
    EXPECT_EQ(_ksq_dev_control(&sequencer, KSQ_DEV_INIT), KSQ_ST_OK);
    EXPECT_EQ(pins.start(), KSQ_ST_OK);
  }
  void start_front_end(auto& front_end) {
    native_start_thread(kTestThreadPriority + 1, [&] {
      while (!has_ended_) front_end.handle_next_event();
    });
  }
  void end(auto& front_end) {
    has_ended_ = true;
    front_end.wake();
    run_for(soc::kMillisecond);
  }

  // Reads a register for the host, then restarts the chip. Returns the values that the host receives after the restart.
  std::vector<u16> read_values_after_restart(auto& front_end) {
    const auto read = [](std::span<u16> values) {
      values[0] = 7;
      return CommStatus::ok;
    };
    EXPECT_EQ(front_end.read_back.append(1, read), CommStatus::ok);
    chip.set_power(false);
    chip.set_power(true);
    run_for(200 * soc::kMillisecond);
    const auto values = front_end.read_back.pop_values();
    return {values.begin(), values.end()};
  }

  soc::Skin skin;
  Chip chip{*this, skin};

 private:
  // To restart the chip, front ends switch it off for 31 µs.
  void set_chip_power(bool on) {
    chip.set_power(on);
    if (!on)
      switched_off_at_ = now();
    else if (switched_off_at_)
      EXPECT_NEAR(now() - switched_off_at_, 31 * soc::kMicrosecond, 5 * soc::kMicrosecond);
  }
  soc::Time switched_off_at_ = 0;

  soc::SpiLink link_{chip};
  soc::RegisterStorage serial_model_;
  soc::Sequencer sequencer_model_{*this, kInterruptLines, &serial_model_};
  soc::Pins pins_model_{*this, 0x1'002D};
  NativeRegisterWindow sequencer_window_{kSequencerAddress, soc::Sequencer::kRegisterWindowSize,
                                         sequencer_model_},
      serial_window_{kSerialInterfaceAddress, 0x100, serial_model_},
      pins_window_{kPinsAddress, soc::Pins::kRegisterWindowSize, pins_model_};
  SerialInterface serial_{{kSerialInterfaceAddress, 0x100}};
  bool has_ended_ = false;

 public:
  Sequencer sequencer{{kSequencerAddress, soc::Sequencer::kRegisterWindowSize},
                      {.parent = &serial_,
                       .done_line = kInterruptLines.done,
                       .threshold_line = kInterruptLines.threshold,
                       .error_line = kInterruptLines.error,
                       .configuration = 0x0124'9F00}};
  PinController pins{{kPinsAddress, soc::Pins::kRegisterWindowSize}, {}};
};
