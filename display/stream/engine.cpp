#include "display/stream/engine.h"

#include <algorithm>

#include "display/library/log.h"
#include "display/stream/commands.h"
#include "display/stream/register_stream.h"
#include "kernel/crash.h"

namespace {
using EngineControl = WordRegister<0x00>;
using InterruptEnable = WordRegister<0x08>;
using WindowRegister = WordRegister<0x24>;
using CommandAddressLow = WordRegister<0x4C>;
using CommandAddressHigh = WordRegister<0x50>;
using PushCommand = WordRegister<0x54>;
using Version = WordRegister<0xB4>;
union InterruptStatus {
  static constexpr u32 offset = 0x04;
  u32 word = 0;
  Bit32<0> command_done;
  Bit32<1> parse_error;
  Bit32<2> overflow;
  Bit32<3> bus_error;
  Bit32<4> bounds_error;
};
union Status {
  static constexpr u32 offset = 0x0C;
  u32 word = 0;
  Field32<16, 21> completed;
  Bit32<31> is_busy;
};
template <u32 at>
union TransferCounters {
  static constexpr u32 offset = at;
  u32 word = 0;
  Field32<0, 15> reads;
  Field32<16, 31> writes;
};
union ErrorSource {
  static constexpr u32 offset = 0xC4;
  u32 word = 0;
  Field32<0, 11> parsed;
  Bit32<28> memory_read;
  Bit32<29> memory_write;
  Bit32<30> register_read;
  Bit32<31> register_write;
};

constexpr u32 kConfigurationRegisters[] = {0x00, 0x10, 0x18, 0x1C, 0x20};
constexpr u32 kCommandCounterRange = 64;  // the hardware's counter of commands wraps around at this value
}  // namespace

Ref<GXVPIODMAManager> GXVPIODMAManager::create(const Setup& setup) {
  auto engine = make<GXVPIODMAManager>(setup);
  return engine->init() ? engine : nullptr;
}

bool GXVPIODMAManager::init() {
  if (!figure_hw_version()) return false;
  gate.init("gxv_reg_stream", 4096, 16);
  interrupt_.init<&GXVPIODMAManager::interruptHandler, &GXVPIODMAManager::interrupt_filter>(*this, gate,
                                                                                            setup.line);
  for (u32 i = 0; i < configuration_.size(); ++i)
    configuration_[i] =
        read_register32(Registers(setup.registers).base + setup.engine + kConfigurationRegisters[i]);
  constexpr u32 kLongBursts = 0xFFF3;
  if (configuration_[1] == kLongBursts) configuration_[1] = setup.has_short_bursts ? 0xFFF2 : 0xFFF0;
  gate.runAction([this] { start_engine(); });
  return true;
}

bool GXVPIODMAManager::figure_hw_version() {
  constexpr u32 kKnown[] = {0x1'0001, 0x2'0001, 0x3'0000, 0x4'0000};
  const bool has_version = setup.engine + Version::offset < setup.registers.size;
  const u32 version = has_version ? read<Version>().word : 0;
  if (version && std::ranges::find(kKnown, version) == std::end(kKnown)) {
    log_error("APIODMA__%s: unsupported hardware version %x\n\n", __func__, version);
    return false;
  }
  packet_version_ = version ? 2 : 1;
  return true;
}

void GXVPIODMAManager::start_engine() {
  constexpr u32 kAllInterrupts = 0x1F, kRestarts = 1, kForget = 7;
  const u64 base = Registers(setup.registers).base + setup.engine;
  const auto wait_until_idle = [this] {
    while (read<Status>().is_busy) {
    }
  };
  for (u32 i = 0; i < configuration_.size(); ++i)
    write_register32(base + kConfigurationRegisters[i], configuration_[i]);
  write(InterruptEnable{kAllInterrupts});
  write(EngineControl{configuration_[0] | kRestarts});
  wait_until_idle();
  while (read<InterruptStatus>().command_done) {
  }
  write(PushCommand{kForget});
  wait_until_idle();
  write(EngineControl{configuration_[0] & ~kRestarts});
  __atomic_store_n(&pending_, 0, __ATOMIC_RELAXED);
  is_running_ = true;
  completed = read<Status>().completed;
  for (u32 i = 0; i < kWindowCount; ++i) {
    if (!windows_[i].users) windows_[i].number = 0;
    write_window_register(i);
  }
}

void GXVPIODMAManager::write_window_register(u32 index) const {
  constexpr u32 kPlace = 14;
  const RegisterWindowState& window = windows_[index];
  write(WindowRegister{window.is_generic ? 0 : window.number << kPlace}, index * sizeof(u32));
}

std::optional<u32> GXVPIODMAManager::find_window(u32 number, WindowKind kind, u32& used) {
  constexpr struct { u32 first, count; } kRanges[] = {{0, 4}, {4, 3}, {7, 1}};
  const auto range = std::span(windows_).subspan(kRanges[static_cast<u32>(kind)].first,
                                                 kRanges[static_cast<u32>(kind)].count);
  const bool is_generic = kind != WindowKind::registers;
  auto found = std::ranges::find_if(range, [&](const RegisterWindowState& window) {
    return window.number == number && window.is_generic == is_generic;
  });
  const bool is_new = found == range.end();
  if (is_new) found = std::ranges::find(range, 0u, &RegisterWindowState::users);
  if (found == range.end()) return std::nullopt;
  const u32 index = static_cast<u32>(&*found - windows_.data());
  if (is_new) {
    found->number = number;
    found->is_generic = is_generic;
    write_window_register(index);
  }
  if (!(used >> index & 1)) ++found->users;
  used |= 1 << index;
  return index;
}

void GXVPIODMAManager::release_windows(u32 used) {
  for (u32 i = 0; i < kWindowCount; ++i) {
    if (!(used >> i & 1)) continue;
    if (!windows_[i].users) KSQ_abort("APIODMA: refcount underflow.\n");
    --windows_[i].users;
  }
}

void GXVPIODMAManager::push(u64 address, u32 words) {
  write(CommandAddressHigh{static_cast<u32>(address >> 32)});
  write(CommandAddressLow{static_cast<u32>(address)});
  ::write_release(setup.registers, PushCommand{make_push_command(words)}, setup.engine);
}

void GXVPIODMAManager::retire_commands(u32 count) {
  completed = (completed + count) % kCommandCounterRange;
  if (count && stream) stream->on_commands_completed(count);
}

bool GXVPIODMAManager::interrupt_filter() {
  const auto status = read<InterruptStatus>();
  if (status.word) write(status);
  return __atomic_or_fetch(&pending_, status.word, __ATOMIC_SEQ_CST);
}

void GXVPIODMAManager::interruptHandler() {
  const InterruptStatus status{__atomic_exchange_n(&pending_, 0, __ATOMIC_SEQ_CST)};
  if (!status.word || !is_running_) return;
  if (status.parse_error) KSQ_abort("%s: APIODMA command parse error", __func__);
  if (status.overflow) KSQ_abort("%s: APIODMA Sequence FIFO overflow", __func__);
  if (status.bounds_error) KSQ_abort("%s: Address bounds err in APIODMA", __func__);
  if (status.bus_error) report_bus_error();
  if (!stream) KSQ_abort("GXV: No associated PIODMA object\n");
  retire_commands((read<Status>().completed + kCommandCounterRange - completed) % kCommandCounterRange);
}

void GXVPIODMAManager::report_bus_error() const {
  const auto source = read<ErrorSource>();
  log_error("APIODMA: ParseCnt:%u ErrMemRd:%u ErrMemWr:%u ErrPIORd:%d ErrPIOWr:%d\n", u32{source.parsed},
            u32{source.memory_read}, u32{source.memory_write}, u32{source.register_read},
            u32{source.register_write});
  const auto memory = read<TransferCounters<0xB0>>();
  log_error("APIODMA: memRCnt:%d memWCnt:%d\n", u32{memory.reads}, u32{memory.writes});
  const auto registers = read<TransferCounters<0xBC>>();
  log_error("APIODMA: pioRCnt:%d pioWCnt:%d\n", u32{registers.reads}, u32{registers.writes});
  using PrintfU64 = unsigned long long;
  if (source.memory_read)
    log_error("APIODMA: memRdAddr: 0x%016llX\n", PrintfU64{read<WordRegister<0x90, u64>>().word});
  if (source.memory_write)
    log_error("APIODMA: memWrAddr: 0x%06llX\n", PrintfU64{read<WordRegister<0x98, u64>>().word});
  if (source.register_read)
    log_error("APIODMA: pioRdAddr: 0x%06llX\n", PrintfU64{read<WordRegister<0xA0, u64>>().word});
  if (source.register_write)
    log_error("APIODMA: pioWrAddr: 0x%06llX\n", PrintfU64{read<WordRegister<0xA8, u64>>().word});
  KSQ_abort("%s: error detected on AXI bus.\n", "interruptHandler");
}
