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
    : emulator_(acquire_emulator()),
      monitor_(emulator_->memory.monitor_page()),
      memory_(emulator_->memory, options.data_cache != 0),
      cache_(options.data_cache
                 ? std::make_unique<DataCache>(memory_, emulator_->memory, monitor_, options.data_cache)
                 : nullptr),
      inspector(memory_, *emulator_, cache_.get()),
      timer_(options.counter_frequency) {
  monitor_.identification = options.identification;
  monitor_.has_cache = cache_ != nullptr;
  if (cache_)
    cache_->on_conflict = [this](const char* what, u64 address) { report_cache_conflict(what, address); };
  monitor_.counter_frequency = options.counter_frequency;
  // The register AIDR_EL1, which shows whether the core keeps its state while it waits.
  system_register(1, 0, 0, 7) = options.retention ? 0xC : 0;
}

void Core::add_device(u64 address, u64 size, Device& device) { devices_[address] = {size, &device}; }

u64& Core::system_register(u32 op1, u32 crn, u32 crm, u32 op2) {
  return system_registers_[encode_system_instruction(3, op1, crn, crm, op2)];
}

void Core::replace_unsupported_instructions(std::span<std::byte> code) {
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
      word = monitor_call | kWaitCallNumber << 5;
    }
}

Core::~Core() = default;

void Core::at(Time when, std::function<void()> event) { events_.emplace(when, std::move(event)); }

void Core::start(u64 entry, u64 argument) {
  monitor_.entry = entry;
  monitor_.argument = argument;
  restart(false);
}

void Core::restart(bool keeps_cache) {
  monitor_.restart = 1;
  if (cache_) cache_->reset(keeps_cache);
  timer_ = GenericTimer(monitor_.counter_frequency);  // its registers are lost, too
  for (const int setting : {0, 1, 2}) system_register(0, 15, 0, setting) = 0;
  state_ = State::running;
  waited_ = now_;
}

bool Core::run_until(Time end, const std::function<bool()>& done) {
  const CoreRunSlot slot;
  for (;;) {
    update_timer();
    run_events();
    if (done && done()) return true;
    if (now_ >= end) return false;
    const Time next = next_event_time(run_limit ? std::min(end, run_limit()) : end);
    if (is_off() || is_asleep()) {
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
  return state_ != State::running && (!is_interrupted() || short_waits_ == kDeadLoop);
}

void Core::run_events() {
  while (!events_.empty() && events_.begin()->first <= now_) {
    const auto event = std::move(events_.begin()->second);
    events_.erase(events_.begin());
    event();
  }
}

Time Core::next_activity_time() const { return is_off() || is_asleep() ? next_event_time(kNever) : now_; }

Time Core::next_event_time(Time end) const {
  if (!events_.empty()) end = std::min(end, events_.begin()->first);
  return std::min(end, timer_.next_rising_edge(now_).value_or(end));
}

void Core::run_firmware(Time until) {
  // A core that was power-gated while it waited has lost its registers, but its cache keeps the lines.
  if (state_ == State::power_gated) restart(true);
  if (!has_run_) emulator_->discard_stale_translations();
  has_run_ = true;
  state_ = State::running;
  if (now_ >= waited_ + busy_limit)
    throw_failure("no wait for an interrupt since " + std::to_string(waited_) + " ns");
  monitor_.deadline = std::min(until, waited_ + busy_limit);
  monitor_.time = now_;
  run_emulator();
  busy_ += monitor_.now - now_;
  spent.instructions += monitor_.now - now_;
  now_ = monitor_.now;
  handle_exit();
}

// The core's time does not advance while the simulated data cache handles the first access to a page or a maintenance
// instruction.
void Core::run_emulator() {
  for (;;) {
    emulator_->run();
    if (monitor_.kind == CoreExitKind::page_access)
      cache_->handle_unmapped_access();
    else if (monitor_.kind == CoreExitKind::cache_maintenance)
      cache_->execute_maintenance();
    else
      break;
    monitor_.time = monitor_.now;
  }
  if (cache_) cache_->clean_random_lines();
}

void Core::check_cache_clean(u64 address, u64 size) const {
  if (cache_ && cache_->is_dirty(address, size))
    report_cache_conflict("a device reads what the core has not cleaned", address);
}

void Core::report_cache_conflict(const char* what, u64 address) const {
  thread_local std::set<std::pair<const char*, u64>> reported;
  if (!reported.emplace(what, address).second) return;
  std::string callers;
  for (const u64 caller : const_cast<CoreInspector&>(inspector).backtrace())
    callers += " < " + (inspector.name_of ? inspector.name_of(caller) : hex(caller));
  std::fprintf(stderr, "cache: %s, at %s%s\n", what, hex(address).c_str(), callers.c_str());
}

void Core::handle_exit() {
  if (monitor_.kind != CoreExitKind::wait) short_waits_ = 0;
  switch (monitor_.kind) {
    case CoreExitKind::started:
    case CoreExitKind::deadline: return;
    case CoreExitKind::wait: handle_wait_for_interrupt(); return;
    case CoreExitKind::system_register: handle_system_register_access(); return;
    case CoreExitKind::fault: report_fault();
    case CoreExitKind::doorbell: throw_failure("the exception vectors cause exceptions themselves");
    case CoreExitKind::device_read:
    case CoreExitKind::device_write: handle_device_access(); return;
    case CoreExitKind::page_access:
    case CoreExitKind::cache_maintenance: return;
  }
}

void Core::handle_wait_for_interrupt() {
  const SleepMode mode = on_wait ? on_wait() : SleepMode::retention;
  state_ = State::waiting;
  if (mode == SleepMode::power_gated && !is_interrupted()) state_ = State::power_gated;
  if (mode == SleepMode::off) state_ = State::off;
  short_waits_ = now_ - waited_ < kMicrosecond ? short_waits_ + 1 : 0;
  waited_ = now_;
  spent.wake_ups += is_asleep();
}

void Core::handle_device_access() {
  ++(monitor_.kind == CoreExitKind::device_read ? spent.reads : spent.writes);
  u64 offset;
  Device& device = device_at(monitor_.address, offset);
  const int width = static_cast<int>(monitor_.width);
  try {
    if (monitor_.kind == CoreExitKind::device_read)
      monitor_.result = device.read(offset, width);
    else
      device.write(offset, width, monitor_.value);
  } catch (const std::exception& error) {
    throw_failure(std::string(error.what()) + " (access to " + hex(monitor_.address) + ")");
  }
}

Device& Core::device_at(u64 address, u64& offset) {
  for (auto next = devices_.upper_bound(address); next != devices_.begin();) {
    const auto& [start, window] = *--next;
    offset = address - start;
    if (offset < window.size) return *window.device;
  }
  throw_failure("no device at " + hex(address));
}

void Core::handle_system_register_access() {
  // The counter of clock cycles. It always runs; an instruction takes one cycle.
  constexpr u64 kCycleCounter = encode_system_instruction(3, 2, 15, 0, 0);
  const u64 reg = monitor_.address;
  if (monitor_.width == 0) {
    if (reg == kCycleCounter)
      monitor_.result = now_;
    else if (!timer_.read(reg, now_, monitor_.result))
      monitor_.result = system_registers_[reg];
  } else {
    if (!timer_.write(reg, now_, monitor_.value)) system_registers_[reg] = monitor_.value;
  }
}

void Core::update_timer() {
  const bool level = timer_.output(now_);
  if (level == timer_level_) return;
  timer_level_ = level;
  if (timer_line) timer_line(level);
}

void Core::throw_failure(const std::string& reason) {
  throw std::runtime_error(reason + "\n" + inspector.describe());
}

void Core::report_fault() {
  constexpr u64 fetch = 0x20, access = 0x24, table_walk = 1 << 7;
  const u64 kind = monitor_.value >> 26;
  if (kind != fetch && kind != access)
    throw_failure("exception to the monitor, syndrome " + hex(monitor_.value));
  if (monitor_.value & table_walk)
    throw_failure("page table outside memory, at " + hex(monitor_.address & ~u64{0xFFF}));
  if (kind == fetch) throw_failure("instruction fetch outside memory, at " + hex(monitor_.address));
  throw_failure("not a single plain load or store, or outside memory: access to " + hex(monitor_.address));
}

}  // namespace soc
