#include "soc/core/core.h"

#include <algorithm>
#include <cstdio>
#include <set>
#include <stdexcept>

#include "soc/core/hex.h"
#include "soc/core/simulation_counters.h"

namespace soc {

namespace {
thread_local SimulationCounters spent;
}  // namespace

SimulationCounters simulation_counters() { return spent; }

Core::Core(Options options)
    : emulator_(lease_emulator()),
      door_(emulator_->memory.monitor_page()),
      memory_(emulator_->memory, options.data_cache != 0),
      cache_(options.data_cache
                 ? std::make_unique<DataCache>(memory_, emulator_->memory, door_, options.data_cache)
                 : nullptr),
      inspector(memory_, *emulator_, cache_.get()),
      timer_(options.counter_frequency) {
  door_.identification = options.identification;
  door_.has_cache = cache_ != nullptr;
  if (cache_) cache_->on_conflict = [this](const char* what, u64 address) { report_conflict(what, address); };
  door_.counter_frequency = options.counter_frequency;
  // The register AIDR_EL1, which shows whether the core keeps its state while it waits.
  system_register(1, 0, 0, 7) = options.retention ? 0xC : 0;
}

void Core::add_device(u64 address, u64 size, Device& device) { devices_[address] = {size, &device}; }

u64& Core::system_register(u32 op1, u32 crn, u32 crm, u32 op2) {
  return system_registers_[system_operation(3, op1, crn, crm, op2)];
}

void Core::adopt_code(std::span<std::byte> code) {
  constexpr u32 implementation = 0xD518'F000, fields = 0x27'0FFF, hypervisor_call = 0xD400'0002;
  constexpr u32 identification = 0xD539'00E0, target = 0x1F, wait = 0xD503'207F, monitor_call = 0xD400'0003;
  for (u32& word : std::span(reinterpret_cast<u32*>(code.data()), code.size() / 4))
    if ((word & ~fields) == implementation) {
      const u32 reads = word >> 21 & 1, op1 = word >> 16 & 7;
      const u32 others = word & 0xFFF;  // the fields crm and op2, and the number of the general register
      word = hypervisor_call | (reads << 15 | op1 << 12 | others) << 5;
    } else if ((word & ~target) == identification) {
      word = monitor_call | (word & target) << 5;
    } else if (word == wait) {
      word = monitor_call | kWaitCall << 5;
    }
}

Core::~Core() = default;

void Core::at(Time when, std::function<void()> event) { events_.emplace(when, std::move(event)); }

void Core::start(u64 entry, u64 argument) {
  door_.entry = entry;
  door_.argument = argument;
  door_.restart = 1;
  // `lost_` means that the core was powered down while it waited, and has lost its registers. Its cache keeps the lines
  // in this case; at any other start, the cache is empty.
  if (cache_) cache_->restart(lost_);
  timer_ = GenericTimer(door_.counter_frequency);  // its registers are lost, too
  for (const int setting : {0, 1, 2}) system_register(0, 15, 0, setting) = 0;
  waiting_ = lost_ = off_ = false;
  waited_ = now_;
}

bool Core::run_until(Time end, const std::function<bool()>& done) {
  const Slot slot;
  for (;;) {
    update_timer();
    run_events();
    if (done && done()) return true;
    if (now_ >= end) return false;
    const Time next = next_stop(pace ? std::min(end, pace()) : end);
    if (off_ || is_asleep()) {
      now_ = next;
      waited_ = next;
      short_waits_ = 0;
    } else {
      run_firmware(next);
    }
  }
}

// Returns whether the core waits until the next scheduled event. An interrupt normally ends the wait. But firmware that
// has stopped waits in an endless loop and never takes its pending interrupt, so that each wait ends at once. After
// kDeadLoop such waits, the core counts as asleep; otherwise the simulation would execute the loop forever.
bool Core::is_asleep() const {
  constexpr u32 kDeadLoop = 100;
  return waiting_ && (!is_interrupted() || short_waits_ == kDeadLoop);
}

void Core::run_events() {
  while (!events_.empty() && events_.begin()->first <= now_) {
    const auto event = std::move(events_.begin()->second);
    events_.erase(events_.begin());
    event();
  }
}

Time Core::next_activity() const { return off_ || is_asleep() ? next_stop(kNever) : now_; }

Time Core::next_stop(Time end) const {
  if (!events_.empty()) end = std::min(end, events_.begin()->first);
  return std::min(end, timer_.next_rise(now_).value_or(end));
}

void Core::run_firmware(Time until) {
  if (lost_) start(door_.entry, door_.argument);
  if (!has_begun_) emulator_->begin_core();
  has_begun_ = true;
  waiting_ = false;
  if (now_ >= waited_ + busy_limit) fail("no wait for an interrupt since " + std::to_string(waited_) + " ns");
  door_.deadline = std::min(until, waited_ + busy_limit);
  door_.time = now_;
  run_emulator();
  busy_ += door_.now - now_;
  spent.instructions += door_.now - now_;
  now_ = door_.now;
  handle_exit();
}

// The core's time does not advance while the simulated data cache handles the first access to a page or a maintenance
// instruction.
void Core::run_emulator() {
  for (;;) {
    emulator_->run();
    if (door_.kind == ExitKind::page)
      cache_->enter_page();
    else if (door_.kind == ExitKind::cache)
      cache_->operate();
    else
      break;
    door_.time = door_.now;
  }
  if (cache_) cache_->evict_some();
}

void Core::check_clean(u64 address, u64 size) const {
  if (cache_ && cache_->is_dirty(address, size))
    report_conflict("a device reads what the core has not cleaned", address);
}

void Core::report_conflict(const char* what, u64 address) const {
  thread_local std::set<std::pair<const char*, u64>> told;
  if (!told.emplace(what, address).second) return;
  std::string callers;
  for (const u64 caller : const_cast<Inspector&>(inspector).call_chain())
    callers += " < " + (inspector.name_of ? inspector.name_of(caller) : hex(caller));
  std::fprintf(stderr, "cache: %s, at %s%s\n", what, hex(address).c_str(), callers.c_str());
}

void Core::handle_exit() {
  if (door_.kind != ExitKind::wait) short_waits_ = 0;
  switch (door_.kind) {
    case ExitKind::started:
    case ExitKind::deadline: return;
    case ExitKind::wait: return handle_wait();
    case ExitKind::system_register: return access_system_register();
    case ExitKind::fault: report_fault();
    case ExitKind::bell: fail("the exception vectors cause exceptions themselves");
    case ExitKind::read:
    case ExitKind::write: return access_device();
    case ExitKind::page:
    case ExitKind::cache: return;
  }
}

void Core::handle_wait() {
  const Wait wait = on_wait ? on_wait() : Wait::kept;
  waiting_ = true;
  lost_ = wait == Wait::lost && !is_interrupted();
  off_ = wait == Wait::off;
  short_waits_ = now_ - waited_ < kMicrosecond ? short_waits_ + 1 : 0;
  waited_ = now_;
  spent.wake_ups += is_asleep();
}

void Core::access_device() {
  ++(door_.kind == ExitKind::read ? spent.reads : spent.writes);
  u64 offset;
  Device& device = device_at(door_.address, offset);
  const int width = static_cast<int>(door_.width);
  try {
    if (door_.kind == ExitKind::read)
      door_.result = device.read(offset, width);
    else
      device.write(offset, width, door_.value);
  } catch (const std::exception& error) {
    fail(std::string(error.what()) + " (access to " + hex(door_.address) + ")");
  }
}

Device& Core::device_at(u64 address, u64& offset) {
  for (auto next = devices_.upper_bound(address); next != devices_.begin();) {
    const auto& [start, window] = *--next;
    offset = address - start;
    if (offset < window.size) return *window.device;
  }
  fail("no device at " + hex(address));
}

void Core::access_system_register() {
  const u64 reg = door_.address;
  if (door_.width == 0) {
    if (!timer_.read(reg, now_, door_.result)) door_.result = system_registers_[reg];
  } else {
    if (!timer_.write(reg, now_, door_.value)) system_registers_[reg] = door_.value;
  }
}

void Core::update_timer() {
  const bool level = timer_.output(now_);
  if (level == timer_level_) return;
  timer_level_ = level;
  if (timer_line) timer_line(level);
}

void Core::fail(const std::string& reason) { throw std::runtime_error(reason + "\n" + inspector.describe()); }

void Core::report_fault() {
  constexpr u64 fetch = 0x20, access = 0x24, table_walk = 1 << 7;
  const u64 kind = door_.value >> 26;
  if (kind != fetch && kind != access) fail("exception to the monitor, syndrome " + hex(door_.value));
  if (door_.value & table_walk) fail("page table outside memory, at " + hex(door_.address & ~u64{0xFFF}));
  if (kind == fetch) fail("instruction fetch outside memory, at " + hex(door_.address));
  fail("not a single plain load or store, or outside memory: access to " + hex(door_.address));
}

}  // namespace soc
