// A coprocessor core on the PC: it runs a firmware image in the emulator and gives every device register to a
// C++ object. Time is the core's own. It passes with each instruction and jumps over idle stretches, so a
// minute of waiting costs nothing and two runs are equal to the instruction, however busy the PC is.
//
// The first core of a thread takes some 40 ms to start, later ones a few, since they take over its emulator. A core
// stays with its thread.
//
// Whatever stops a run for good (firmware gone astray, an access that no device answers, a device that throws)
// comes out of run_until() as an exception that says where the firmware stood.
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

// What becomes of the core while it waits for an interrupt.
enum class Wait {
  kept,  // it goes on behind the wait
  lost,  // it is powered down, and the interrupt starts it afresh at its entry
  off,   // it is powered down until start()
};

class Core {
  SlotUser slots_;
  EmulatorLease emulator_;
  Doorway& door_;
  Memory memory_;
  std::unique_ptr<DataCache> cache_;

 public:
  struct Options {
    u64 identification = 0;  // register MIDR
    bool retention = true;   // whether the core says that it keeps its state while it waits
    u64 counter_frequency = 24'000'000;
    u64 data_cache = DataCache::wanted();  // 0: none
  };

  Core() : Core(Options()) {}
  explicit Core(Options options);
  ~Core();

  // Memory in units of 2 MiB, before or between runs; and the bytes behind a physical address, empty unless
  // all of them are memory.
  std::span<std::byte> add_memory(u64 address, u64 size) { return memory_.add(address, size); }
  std::span<std::byte> memory(u64 address, u64 size) const {
    if (before_access) before_access();
    return memory_.find(address, size);
  }
  // The same as the firmware sees it at the moment, which differs if the core has a data cache.
  std::span<std::byte> own_memory(u64 address, u64 size) const {
    return cache_ ? cache_->own_view(address, size) : memory(address, size);
  }
  // Of a device that reads memory: reports what the core has yet to clean.
  void check_clean(u64 address, u64 size) const;
  void add_device(u64 address, u64 size, Device& device);  // of nested windows, the inner one answers

  // The emulator lacks the core's implementation-defined registers: instructions on them in this code are
  // replaced by calls of the monitor, and the values kept here; likewise waits, which it does not always report.
  // Give it code only, since constants may look alike.
  void adopt_code(std::span<std::byte> code);
  void adopt_zero_fill(std::span<const std::byte> bytes) {  // of an image, for the data cache
    if (cache_) cache_->adopt_zero_fill(bytes);
  }
  u64& system_register(int op1, int crn, int crm, int op2);

  void start(u64 entry, u64 argument = 0);  // first start, or again after a power-down
  bool is_off() const { return off_; }

  // Runs until the given time or until `done` holds, which is asked after every event and register access.
  // Returns whether it ended because of `done`.
  bool run_until(Time end, const std::function<bool()>& done = {});
  bool run_for(Time duration, const std::function<bool()>& done = {}) {
    return run_until(now_ + duration, done);
  }
  Time now() const { return now_; }
  Time next_activity() const;                       // `now`, or when it does something by itself again
  Time busy() const { return busy_; }               // the part of it that the firmware ran, in instructions
  u64 ticks() const { return timer_.ticks(now_); }  // of the counter that the firmware reads

  // Calls `event` when the core's clock has reached `when`, between two instructions; equal times in order.
  void at(Time when, std::function<void()> event);
  void after(Time delay, std::function<void()> event) { at(now_ + delay, std::move(event)); }

  void set_irq(bool level) { door_.irq = level; }
  void set_fiq(bool level) { door_.fiq = level; }
  void raise_serror() { door_.serror = 1; }
  std::function<void(bool level)> timer_line;  // output of the core's physical timer
  std::function<Wait()> on_wait;               // asked at every wait; without it the state is kept
  std::function<Time()> pace;                  // how far it may go on alone, see joint.h
  std::function<void()> before_access;         // of others to its memory, which another core may share

  Inspector inspector;  // where the firmware stands

  Time busy_limit = 100 * kMillisecond;  // a firmware that runs this long without a wait has gone astray

 private:
  [[noreturn]] void fail(const std::string& reason);
  [[noreturn]] void report_fault();
  void run_events();
  void run_firmware(Time until);
  void run_emulator();
  void report_conflict(const char* what, u64 address) const;
  void handle_exit();
  void handle_wait();
  bool is_asleep() const;
  bool is_interrupted() const { return door_.irq || door_.fiq || door_.serror; }
  void access_device();
  Device& device_at(u64 address, u64& offset);
  void access_system_register();
  void update_timer();
  Time next_stop(Time end) const;

  struct Window {
    u64 size;
    Device* device;
  };

  GenericTimer timer_;
  bool timer_level_ = false;
  std::map<u64, Window> devices_;
  std::map<u64, u64> system_registers_;
  std::multimap<Time, std::function<void()>> events_;
  Time now_ = 0, busy_ = 0, waited_ = 0;
  u32 vain_waits_ = 0;  // one after the other, with nothing between that the PC could see
  bool has_begun_ = false, off_ = true, waiting_ = false, lost_ = false;
};

}  // namespace soc
