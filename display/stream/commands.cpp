#include "display/stream/commands.h"

#include <algorithm>

#include "display/library/log.h"
#include "kernel/crash.h"
#include "kernel/memory/page.h"
#include "kernel/time/timer.h"

namespace {
union InlinePacket {
  u32 word = 0;
  Bit32<0> increments;
  Field32<2, 17> address;  // in words, relative to the start of the window
  Field32<18, 29> last;    // index of the last value in the packet
  Field32<30, 31> window;
};
union LinkPacket {
  u32 word = 3;
  Field32<4, 25> words;
  Field32<28, 31> address_high;
};
constexpr u32 kLinkPacketWordCount = 2, kGenericPacketWordCount = 4;
constexpr u32 kRegisterWindowAddressBits = 18, kGenericRegisterWindowAddressBits = 36;

bool allocate(IoMemory& memory, u32 words) {
  constexpr u32 kPage = 1024;
  const u32 size = static_cast<u32>(round_up(words, kPage) * sizeof(u32));
  return iomem_alloc(memory, size, !kCached, kDeviceAccessible) == GXV_OK;
}
}  // namespace

Ref<GXVVelkoRegStmAPIODMA> GXVVelkoRegStmAPIODMA::create(Ref<GXVPIODMAManager> engine, Setup setup) {
  if (setup.words < kMinWordCount) {
    log_error("%s: Command buffer too small, using miniumum\n", "init");
    setup.words = kMinWordCount;
  }
  auto stream = make<GXVVelkoRegStmAPIODMA>(std::move(engine), setup);
  const bool has_memory =
      allocate(stream->buffer_, setup.words) && (!setup.is_generic || allocate(stream->values_, setup.words));
  return has_memory ? stream : nullptr;
}

GXVVelkoRegStmAPIODMA::GXVVelkoRegStmAPIODMA(Ref<GXVPIODMAManager> engine, const Setup& setup)
    : engine(std::move(engine)), setup_(setup) {
  this->engine->gate.runAction([this] {
    if (!this->engine->stream) this->engine->stream = this;
  });
}

GXVVelkoRegStmAPIODMA::~GXVVelkoRegStmAPIODMA() {
  engine->gate.runAction([this] {
    if (engine->stream == this) engine->stream = nullptr;
  });
}

void GXVVelkoRegStmAPIODMA::discard_commands_gated() {
  for (const Command& command : state_.commands) engine->release_windows(command.windows);
  state_ = {};
  done_ = submitted_;
  run_completions();
  engine->start_engine();
}

// --- Waiting for the engine ------------------------------------------------------------------------------------------

bool GXVVelkoRegStmAPIODMA::sleep_gated(const void* event) {
  constexpr u64 kTimeout = 100'000;  // longest time without progress, in microseconds
  for (u64 seen = done_;; seen = done_) {
    if (engine->gate.commandSleep(event, _ksq_timebase_now() + _ksq_timer_us_to_ticks(kTimeout))) return true;
    if (seen != done_) continue;
    log_error("%s: sleep timed out.\n", __func__);
    return false;
  }
}
void GXVVelkoRegStmAPIODMA::wait_or_abort(const void* event) {
  if (!sleep_gated(event)) KSQ_abort("%s: command queue stalled?", "finish_cmd_gated");
}

// --- Free space in the ring ------------------------------------------------------------------------------------------

u32 GXVVelkoRegStmAPIODMA::usable_size() {
  const u32 size = static_cast<u32>(words().size());
  if (pinned_) return size;
  if (state_.is_open && current().wrap) return current().wrap;
  return engine->packet_version() == 2 && setup_.has_contiguous_commands ? size - kLinkPacketWordCount : size;
}

void GXVVelkoRegStmAPIODMA::ensure_pack_room_gated(u32 needed) {
  if (!pinned_ && needed > words().size()) KSQ_abort("APIODMA: Write block request too large\n");
  for (;;) {
    // If `get` and `put` are equal, the ring is full if it contains a command, and empty otherwise.
    const bool has_wrapped = !pinned_ && (active_command_count() || (state_.is_open && current().wrap));
    const bool is_behind = state_.get > state_.put || (state_.get == state_.put && has_wrapped);
    const u32 end = usable_size(), limit = is_behind ? state_.get : end;
    if (state_.put + needed <= limit) return;
    if (!is_behind) {
      wrap_or_grow_buffer(needed);
    } else if (state_.is_open && current().wrap && limit == current().start) {
      KSQ_abort("APIODMA %s: Single command consumed entire command buffer.", __func__);
    } else {
      wait_or_abort(&done_);
    }
  }
}

void GXVVelkoRegStmAPIODMA::wrap_or_grow_buffer(u32 needed) {
  if (pinned_) {
    IoMemory larger;
    if (!allocate(larger, static_cast<u32>(words().size()) + needed))
      KSQ_abort("APIODMA: Write block request too large\n");
    std::ranges::copy(words(), larger.as<u32>().begin());
    buffer_ = std::move(larger);
    return;
  }
  if (state_.is_open && setup_.has_contiguous_commands) {
    if (engine->packet_version() == 1) {
      move_command_to_buffer_start();
      return;
    }
    if (current().wrap)
      KSQ_abort("APIODMA %s: Single command consumed entire command buffer.", "ensure_pack_room_gated");
    current().wrap = state_.put;
  } else {
    if (state_.is_open) finish_cmd_gated();
    if (state_.get == state_.put) state_.get = 0;
  }
  state_.put = 0;
}

void GXVVelkoRegStmAPIODMA::move_command_to_buffer_start() {
  Command& command = current();
  if (!command.start)
    KSQ_abort("%s: Accmulated command bigger than command buffer, and auto_flush disabled.\n",
              "ensure_pack_room_gated");
  const u32 length = state_.put - command.start;
  while (state_.get < state_.put && state_.get < length)
    if (!sleep_gated(&done_)) KSQ_abort("%s: queue stalled.\n", "ensure_pack_room_gated");
  std::ranges::copy(words().subspan(command.start, length), words().begin());
  if (!active_command_count()) state_.get = 0;
  command.start = 0;
  state_.put = length;
}

// --- Packets of a command --------------------------------------------------------------------------------------------

void GXVVelkoRegStmAPIODMA::open_command() {
  if (std::exchange(state_.is_open, true)) return;
  current() = {.start = state_.put, .first_value = state_.value_put};
}

// Returns the window of the engine that gives access to the address. If all windows are in use, waits until a command
// has been completed.
u32 GXVVelkoRegStmAPIODMA::find_base_address_gated(u64 address, GXVPIODMAManager::WindowKind kind) {
  const bool is_generic = kind != GXVPIODMAManager::WindowKind::registers;
  const u32 number = static_cast<u32>(
      address >> (is_generic ? kGenericRegisterWindowAddressBits : kRegisterWindowAddressBits));
  for (;;) {
    if (const auto window = engine->find_window(number, kind, current().windows)) return *window;
    if (pinned_ || is_generic)
      KSQ_abort("VelkoRegisterStream %s: Could not allocate base register for pinned buffer", __func__);
    wait_or_abort(&done_);
  }
}

void GXVVelkoRegStmAPIODMA::write(u32 offset, std::span<const u32> values) {
  constexpr u64 kWindow = 1 << kRegisterWindowAddressBits;
  const u64 max = std::min<u64>(setup_.words / 2, 4096);
  while (!values.empty()) {
    const u64 in_window = setup_.is_generic ? max : (kWindow - offset % kWindow) / sizeof(u32);
    const auto piece = values.first(std::min({values.size(), max, in_window}));
    engine->gate.runAction([&] { writeBlock_gated(offset, piece); });
    offset += static_cast<u32>(piece.size_bytes());
    values = values.subspan(piece.size());
  }
}

void GXVVelkoRegStmAPIODMA::writeBlock_gated(u64 offset, std::span<const u32> values) {
  if (values.empty()) return;
  const u64 address = engine->setup.bus_base + offset;
  if (setup_.is_generic)
    write_generic_registers(address, values);
  else
    write_inline(address, values);
}

void GXVVelkoRegStmAPIODMA::write_inline(u64 address, std::span<const u32> values) {
  ensure_pack_room_gated(static_cast<u32>(values.size()) + 1);
  open_command();
  InlinePacket packet;
  packet.increments = 1;
  packet.address = static_cast<u32>(address >> 2);
  packet.last = static_cast<u32>(values.size()) - 1;
  packet.window = find_base_address_gated(address, GXVPIODMAManager::WindowKind::registers);
  append(packet.word);
  std::ranges::copy(values, words().begin() + state_.put);
  state_.put += static_cast<u32>(values.size());
}

void GXVVelkoRegStmAPIODMA::check_space_for_values(u32 count) const {
  const u32 words = static_cast<u32>(values_.as<u32>().size());
  if (count > words) KSQ_abort("APIODMA: Write block request too large for RegVals\n");
  // If `value_get` and `value_put` are equal, the ring is full if there is a command, and empty otherwise.
  const bool has_values = state_.is_open || (!pinned_ && active_command_count());
  const bool is_behind =
      state_.value_get > state_.value_put || (state_.value_get == state_.value_put && has_values);
  const u32 space = state_.value_get - state_.value_put + (is_behind ? 0 : words);
  if (count > space)
    KSQ_abort("APIODMA: RegVal buffer full regValGet %d regValPut %d count %d buf_end %d\n", state_.value_get,
              state_.value_put, count, words);
}

void GXVVelkoRegStmAPIODMA::write_generic_registers(u64 address, std::span<const u32> values) {
  constexpr u32 kKind = 0x2'C007;
  check_space_for_values(static_cast<u32>(values.size()));
  ensure_pack_room_gated(2 * kGenericPacketWordCount);
  open_command();
  const u32 window = find_base_address_gated(address, GXVPIODMAManager::WindowKind::generic_registers);
  while (!values.empty()) {  // the loop runs twice if the data reach the end of the ring
    const auto space = values_.as<u32>().subspan(state_.value_put);
    const auto piece = values.first(std::min(values.size(), space.size()));
    const u64 source = values_.device_address() + u64{state_.value_put} * sizeof(u32);
    const u32 memory = find_base_address_gated(source, GXVPIODMAManager::WindowKind::generic_memory);
    // The first three words of the packet contain, without gaps, its kind (18 bits), two window numbers (3 bits each),
    // and the source and target addresses (36 bits each).
    append(kKind | memory << 18 | window << 21 | static_cast<u32>(source) << 24);
    append(static_cast<u32>(source >> 8 & 0xFFF'FFFF) | static_cast<u32>(address) << 28);
    append(static_cast<u32>(address >> 4));
    append(static_cast<u32>(piece.size_bytes()));
    std::ranges::copy(piece, space.begin());
    state_.value_put =
        (state_.value_put + static_cast<u32>(piece.size())) % static_cast<u32>(values_.as<u32>().size());
    address += piece.size_bytes();
    values = values.subspan(piece.size());
  }
}

// --- The end of a command --------------------------------------------------------------------------------------------

void GXVVelkoRegStmAPIODMA::finish_cmd_gated(const Start& start) {
  const Command& command = current();
  u32 length = state_.put - command.start;
  if (command.wrap) {
    LinkPacket link;
    link.words = state_.put;
    link.address_high = static_cast<u32>(buffer_.device_address() >> 32);
    words()[command.wrap] = link.word;
    words()[command.wrap + 1] = static_cast<u32>(buffer_.device_address());
    length = command.wrap - command.start + kLinkPacketWordCount;
  }
  state_.is_open = false;
  if (pinned_) {
    pinned_->length_word = length << 8 | 1;
    return;
  }
  ++submitted_;
  const u64 address = buffer_.device_address() + u64{command.start} * sizeof(u32);
  if (start)
    start(address, GXVPIODMAManager::make_push_command(length));
  else
    engine->push(address, length);
  while (active_command_count() == kMaxCommands) wait_or_abort(&done_);
  state_.current = (state_.current + 1) % kMaxCommands;
}

void GXVVelkoRegStmAPIODMA::on_commands_completed(u32 count) {
  RingState& state = pinned_ ? live_ : state_;
  for (u32 i = 0; i < count; ++i) {
    if (!active_command_count()) KSQ_abort("APIODMA: cmd circbuf underflow.\n");
    engine->release_windows(std::exchange(state.commands[state.oldest].windows, 0));
    state.oldest = (state.oldest + 1) % kMaxCommands;
    ++done_;
  }
  const Command& oldest = state.commands[state.oldest];
  const bool is_in_use = active_command_count() || state.is_open;
  state.get = is_in_use ? oldest.start : state.put;
  state.value_get = is_in_use ? oldest.first_value : state.value_put;
  UPWorkloop::commandWakeup(&done_);
  run_completions();
}

void GXVVelkoRegStmAPIODMA::run_completions() {
  while (!completions_.empty() && completions_.front().due <= done_) {
    const CompletionCallback completion = completions_.front().completion;
    completions_.pop_front();
    completion.function(completion.context, completion.argument);
  }
}

void GXVVelkoRegStmAPIODMA::flush_gated(const CompletionCallback* completion, const Start& start) {
  if (pinned_) {
    log_error("%s -- can't flush a pinned buffer.\n", __func__);
    return;
  }
  if (state_.is_open) finish_cmd_gated(start);
  if (!completion) return;
  completions_.push_back({submitted_, *completion});
  run_completions();
}

void GXVVelkoRegStmAPIODMA::flushWait_gated() {
  if (pinned_) {
    log_error("%s -- can't flush a pinned buffer.\n", "flush_gated");
    return;
  }
  bool is_done = false;
  const CompletionCallback completion{[](void* flag, u64) {
                                        *static_cast<bool*>(flag) = true;
                                        UPWorkloop::commandWakeup(flag);
                                      },
                                      &is_done};
  flush_gated(&completion);
  while (!is_done)
    if (!sleep_gated(&is_done)) KSQ_abort("%s: command queue stalled?", __func__);
}

// --- Pinned commands, which can be executed repeatedly ---------------------------------------------------------------

bool GXVVelkoRegStmAPIODMA::pinned_buf_start(RepeatableCommand& command, u32 values, u32 packets) {
  return engine->gate.runAction([&] { return start_repeatable_command(command, values, packets); });
}
RepeatableCommand* GXVVelkoRegStmAPIODMA::pinned_buf_complete() {
  return engine->gate.runAction([this] { return complete_repeatable_command(); });
}

bool GXVVelkoRegStmAPIODMA::start_repeatable_command(RepeatableCommand& command, u32 values, u32 packets) {
  if (pinned_) {
    log_error("%s: pin buffer construction already in progress\n", "pinned_buf_start");
    return false;
  }
  const u32 needed = setup_.is_generic ? packets * kGenericPacketWordCount : packets + values;
  if (!command.commands && !allocate(command.commands, needed)) return false;
  if (setup_.is_generic && !command.values && !allocate(command.values, values)) return false;
  pinned_ = &command;
  command.length_word = 0;
  live_ = std::exchange(state_, RingState{});
  live_buffer_ = std::exchange(buffer_, std::move(command.commands));
  live_values_ = std::exchange(values_, std::move(command.values));
  return true;
}

RepeatableCommand* GXVVelkoRegStmAPIODMA::complete_repeatable_command() {
  if (!pinned_) {
    log_error("%s: no pin buffer construction in progress\n", "pinned_buf_complete");
    return nullptr;
  }
  if (state_.is_open) finish_cmd_gated();
  engine->release_windows(current().windows);
  pinned_->commands = std::exchange(buffer_, std::move(live_buffer_));
  pinned_->values = std::exchange(values_, std::move(live_values_));
  state_ = live_;
  return std::exchange(pinned_, nullptr);
}

bool begin_pinned_command(VelkoRegisterStream& stream, RepeatableCommand& command, u32 values, u32 packets) {
  if (stream.register_sink()) return stream.register_sink()->pinned_buf_start(command, values, packets);
  if (command.commands)
    log_error("VelkoRegisterStream::%s: Can't rewrite pinned buffer -- no APIODMA\n", "rewrite");
  else
    log_error("VelkoRegisterStream::%s: Can't construct pinned buffer -- no APIODMA\n", "beginPinnedBuffer");
  return false;
}

bool end_repeatable_command(VelkoRegisterStream& stream) {
  if (stream.register_sink()) return stream.register_sink()->pinned_buf_complete();
  log_error("VelkoRegisterStream::%s: Can't complete pinned buffer -- no APIODMA\n", "endPinnedBuffer");
  return false;
}
