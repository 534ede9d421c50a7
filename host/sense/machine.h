// A sensing coprocessor with its environment. The coprocessor is up when its links to the always-on processor are open;
// the host takes no part in this.
#pragma once
#include "chip/sense.h"
#include "host/machine.h"
#include "host/sense/always_on_processor.h"
#include "host/sense/bridged_device.h"
#include "host/sense/kelsund_stream.h"
#include "host/sense/sensing_host.h"
#include "soc/dma.h"
#include "soc/hub/wrist.h"
#include "soc/pins.h"
#include "soc/power_gates.h"
#include "soc/sense/crown.h"
#include "soc/sense/dock.h"
#include "soc/sense/orvane_auxiliary.h"
#include "soc/sense/sync_clock.h"
#include "soc/sense/touch_controller.h"
#include "soc/sense/watchdog_timer.h"
#include "soc/sequencer.h"

namespace host {

class SensingMachine : public Machine {
 public:
  explicit SensingMachine(std::string_view image, const MachineOptions& options = {});
  ~SensingMachine() override;

  // Sets the wearer's movements from now on. They reach the accelerometer and the tissue under the watch. The wearer's
  // activity follows them, but the pulse does not: see `skin`.
  void start_movements(std::vector<soc::Wrist::MovementPhase> phases);

  soc::PowerGates gates{chip, {{0x1, 0x1}, {0x2000, 0x2}}};
  soc::Dock dock{chip, chip::kDockInterrupt};
  soc::DmaController dma;
  soc::Pins pins{chip, chip::kSensingPinInterrupt};
  soc::RegisterStorage serial_interface;
  soc::Sequencer sequencer;
  soc::WatchdogTimer watchdog;
  soc::Skin skin;
  const std::unique_ptr<soc::FrontEndChip> optical_front_end;
  soc::OrvaneAuxiliary auxiliary_front_end{chip, skin};  // only used on boards of the first generation
  const std::unique_ptr<soc::TouchController> touch;
  const std::unique_ptr<soc::Crown> crown;  // only in the second generation
  AlwaysOnProcessor always_on;
  soc::Mailbox32 coprocessor_mailbox;
  SecondCoprocessor second_coprocessor;
  const std::unique_ptr<BridgedDevice> bridged_device;  // only in the first generation
  soc::Kelsund kelsund{chip, skin};                     // only used on boards of the second generation
  const std::unique_ptr<KelsundStream> kelsund_stream;
  soc::SyncClock sync_clock;
  std::vector<u64> management_words;  // messages to the system management controller
  bool management_answers = true;     // the controller acknowledges every message
  SensingHost host;

 private:
  soc::Wrist wrist_;
  Mailbox management_;
  soc::SpiLink optical_link_{*optical_front_end}, auxiliary_link_{auxiliary_front_end};
};

}  // namespace host
