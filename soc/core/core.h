// A coprocessor core on the PC: runs a firmware image in an emulator, and forwards accesses to device registers to C++
// objects. It has its own time, which advances with each instruction and skips idle periods. Long waits therefore take
// no time on the PC, and runs are exactly reproducible, however busy the PC is.
//
// The first core of a thread takes about 40 ms to start. Later ones take a few milliseconds, since they reuse its
// emulator. A core must stay in the thread that created it.
//
// Runs that cannot continue (crashed firmware, an access to an address without a device, an exception in a device
// model) end with an exception from run_until() that describes the firmware's state.
#pragma once
#include <functional>
#include <map>
#include <span>
#include <string>

#include "soc/core/data_cache.h"
#include "soc/core/device.h"
#include "soc/core/emulator.h"
#include "soc/core/generic_timer.h"
#include "soc/core/inspector.h"
#include "soc/core/memory.h"
#include "soc/core/slots.h"
#include "soc/core/time.h"

namespace soc {

// What happens to the core while it waits for an interrupt.
enum class SleepMode {
  retention,    // keeps its registers, and continues after the wait instruction
  power_gated,  // loses its power; the interrupt restarts it at its entry point
  off,          // loses its power until start() is called
};

class Core {
  CoreRunSlotLease slots_;
  PooledEmulator emulator_;
  SecureMonitorPage& monitor_;
  Memory memory_;
  std::unique_ptr<DataCache> cache_;

 public:
  struct Options {
    u64 identification = 0;  // value of the register MIDR_EL1
    bool retention = true;   // reported to the firmware: whether the core keeps its state while it waits
    u64 counter_frequency = 24'000'000;
    u64 data_cache = DataCache::seed_from_environment();  // 0: no data cache
  };

  Core() : Core(Options()) {}
  explicit Core(Options options);
  ~Core();

  // add_memory() adds a multiple of 2 MiB; do not call it during a run. memory() returns the bytes at a physical
  // address, or nothing unless the whole range is memory.
  std::span<std::byte> add_memory(u64 address, u64 size) { return memory_.add(address, size); }
  std::span<std::byte> memory(u64 address, u64 size) const {
    if (before_access) before_access();
    return memory_.find(address, size);
  }
  // Returns the memory as the firmware currently sees it. This differs from memory() if the core has a data cache.
  std::span<std::byte> memory_seen_by_core(u64 address, u64 size) const {
    return cache_ ? cache_->bytes_seen_by_core(address, size) : memory(address, size);
  }
  // Call this when a device reads memory: reports lines that the core has not cleaned.
  void check_cache_clean(u64 address, u64 size) const;
  void add_device(u64 address, u64 size, Device& device);  // if windows are nested, the inner one responds

  // Prepares code for the emulator, which lacks the core's implementation-defined registers and does not always report
  // WFI instructions. Replaces WFI and accesses to these registers by secure-monitor calls, which soc/core/monitor
  // handles. Only pass code, since constants may look like such instructions.
  void replace_unsupported_instructions(std::span<std::byte> code);
  // Tells the data cache which memory the image's start-up code will fill with zeros.
  void prepare_for_zero_fill(std::span<const std::byte> bytes) {
    if (cache_) cache_->prepare_for_zero_fill(bytes);
  }
  u64& system_register(u32 op1, u32 crn, u32 crm, u32 op2);

  // Starts the core like a reset by the host: its cache is empty.
  void start(u64 entry, u64 argument = 0);
  bool is_off() const { return state_ == State::off; }

  // Runs until the given time, or until `done` returns true. `done` is called after every event and register access.
  // Returns whether it ended the run.
  bool run_until(Time end, const std::function<bool()>& done = {});
  bool run_for(Time duration, const std::function<bool()>& done = {}) {
    return run_until(now_ + duration, done);
  }
  Time now() const { return now_; }
  Time next_activity_time()
      const;  // the current time while the core runs, otherwise the time of its next event
  Time busy() const { return busy_; }  // time for which the firmware was running; an instruction takes 1 ns
  u64 ticks() const { return timer_.ticks(now_); }  // value of the counter that the firmware reads

  // Schedules a function, which is called between two instructions. Functions scheduled for the same time are called in
  // order.
  void at(Time when, std::function<void()> event);
  void schedule_after(Time delay, std::function<void()> event) { at(now_ + delay, std::move(event)); }

  void set_irq(bool level) { monitor_.irq = level; }
  void set_fiq(bool level) { monitor_.fiq = level; }
  void raise_serror() { monitor_.serror = 1; }
  std::function<void(bool level)> timer_line;  // output of the core's physical timer
  std::function<SleepMode()> on_wait;          // called at every wait; by default, the core keeps its state
  // Returns the time until which the core may run ahead of coupled cores (connected_chips.h).
  std::function<Time()> run_limit;
  // Called by memory() before the simulator accesses the core's memory. A ConnectedChips then copies the memory
  // that another core has changed.
  std::function<void()> before_access;

  CoreInspector inspector;  // examines the stopped firmware

  // A firmware that runs this long without waiting is considered crashed.
  Time busy_limit = 100 * kMillisecond;

 private:
  [[noreturn]] void throw_failure(const std::string& reason);
  [[noreturn]] void report_fault();
  void restart(bool keeps_cache);  // at the entry point, without the registers' previous content
  void run_events();
  void run_firmware(Time until);
  void run_emulator();
  void report_cache_conflict(const char* what, u64 address) const;
  void handle_exit();
  void handle_wait_for_interrupt();
  bool is_asleep() const;
  bool is_interrupted() const { return monitor_.irq || monitor_.fiq || monitor_.serror; }
  void handle_device_access();
  Device& device_at(u64 address, u64& offset);
  void handle_system_register_access();
  void update_timer();
  Time next_event_time(Time end) const;

  enum class State {
    off,          // until start() is called
    running,      // executes instructions
    waiting,      // for an interrupt
    power_gated,  // waiting for an interrupt, which restarts the core
  };
  struct DeviceWindow {
    u64 size;
    Device* device;
  };

  GenericTimer timer_;
  bool timer_level_ = false;
  std::map<u64, DeviceWindow> devices_;
  std::map<u64, u64> system_registers_;
  std::multimap<Time, std::function<void()>> events_;
  Time now_ = 0, busy_ = 0, waited_ = 0;
  // Number of consecutive waits that ended almost at once, without any access to a device between them.
  u32 short_waits_ = 0;
  State state_ = State::off;
  bool has_run_ = false;
};

}  // namespace soc
