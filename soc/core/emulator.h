// A process of the emulator QEMU, which runs the firmware of a simulated core. Below the firmware runs the monitor
// (soc/core/monitor), which connects the core with the simulator. Starting a process takes about 30 ms, so each
// emulator is reused for several cores, one after the other.
#pragma once
#include <memory>

#include "soc/core/translations.h"

namespace soc {

class Emulator {
 public:
  Emulator();
  ~Emulator();
  Emulator(const Emulator&) = delete;

  SharedMemory memory;

  void discard_stale_translations();  // call before the first start of the firmware
  void release_core();                // clears the memory

  bool has_process_ended();  // a forked child process may call this, too

  // Resumes the core and returns when the monitor has stopped it again. Does not return when the monitor only reports
  // the core's position, unless the firmware is caught in endless exceptions (see skip_doorbell_exits()).
  void run();

 private:
  void resume();
  void ring();
  void skip_doorbell_exits();
  void wait_for_exit();
  bool has_firmware_stopped() const;
  void sleep_until_firmware_stops();

  SecureMonitorPage& monitor_ = memory.monitor_page();
  TranslatedPages translations_{memory};
  int doorbell_, process_;
  u64 exits_ = 0;
  bool is_in_use_ = false, has_ended_ = false;
};

// An emulator for one core: reused from an earlier core of this thread if possible, and returned for the next one.
struct EmulatorPoolDeleter {
  void operator()(Emulator* emulator) const;
};
using PooledEmulator = std::unique_ptr<Emulator, EmulatorPoolDeleter>;
PooledEmulator acquire_emulator();

}  // namespace soc
