// Collects register writes in commands, which are stored in a ring in memory and executed by the engine. Writes that
// belong together form one command, which the engine executes as a whole. Up to eight commands can be active.
//
//   stream->write(offset, values);  // any number of times
//   stream->flush();                // completes the command
//
// In a command, the word with the address is followed by the values. In a generic stream, the values are stored in a
// separate ring, and the command only refers to them.
#pragma once
#include <deque>
#include <functional>

#include "display/memory/io_memory.h"
#include "display/stream/engine.h"
#include "display/stream/register_stream.h"

// A command that is created once and can then be executed any number of times.
struct RepeatableCommand {
  IoMemory commands, values;
  u32 length_word = 0;  // 0: the command is empty
};
// Everything that is written to the stream between these two calls becomes part of `command` (see RegisterSink). The
// functions return false if the stream writes registers directly, without commands.
bool begin_pinned_command(VelkoRegisterStream& stream, RepeatableCommand& command, u32 values, u32 packets);
bool end_repeatable_command(VelkoRegisterStream& stream);

class GXVVelkoRegStmAPIODMA : public RefCounted, public RegisterSink {
 public:
  static constexpr u32 kMinWordCount = 2048;
  struct Setup {
    u32 words = 8192;
    bool is_generic = false;  // no image uses generic streams
    // Whether a command that reaches the end of the ring continues at the start of the ring. Otherwise it ends there,
    // and the remaining writes form another command.
    bool has_contiguous_commands = false;
  };
  static Ref<GXVVelkoRegStmAPIODMA> create(Ref<GXVPIODMAManager> engine, Setup setup);

  GXVVelkoRegStmAPIODMA(Ref<GXVPIODMAManager> engine, const Setup& setup);
  u32 type_tag() const override { return 'PDMA'; }

  // Writes consecutive registers. `write` and `flush` lock the engine's gate themselves.
  void write(u32 offset, std::span<const u32> values) override;
  // Completes the current command. By default, the engine starts the command immediately. If there is a `Start`
  // function, it is called instead, and must start the command later.
  using Start = std::function<void(u64 address, u32 push_command)>;
  void flush(const Start& start = {}) {
    engine->gate.runAction([&] { flush_gated(nullptr, start); });
  }
  // Writes consecutive registers, which must all be in the same window. The engine accesses registers only through such
  // windows (engine.h).
  void writeBlock_gated(u64 offset, std::span<const u32> values);

  struct CompletionCallback {
    void (*function)(void* context, u64 argument);
    void* context;
    u64 argument = 0;
  };
  // Sends the current command to the engine. `completion` is called when this command and all earlier ones are
  // complete.
  void flush_gated(const CompletionCallback* completion = nullptr, const Start& start = {});
  void flushWait_gated();
  void discard_commands_gated();  // discards all active commands

  // Between these two calls, all writes become part of the pinned command, and nothing is sent to the engine. Both
  // functions lock the engine's gate themselves.
  bool pinned_buf_start(RepeatableCommand& command, u32 values, u32 packets) override;
  RepeatableCommand* pinned_buf_complete() override;

  // Called by the engine. `count` is the number of commands that were completed since the last call.
  void on_commands_completed(u32 count);
  u64 device_address() const { return buffer_.device_address(); }  // returns the address of the ring
  bool uses_generic_packets() const { return setup_.is_generic; }
  const Ref<GXVPIODMAManager> engine;

 private:
  ~GXVVelkoRegStmAPIODMA() override;

  static constexpr u32 kMaxCommands = 8;
  struct Command {
    u32 start = 0;
    u32 windows = 0;  // a bit for each of the engine's windows (engine.h) through which the command writes
    // Position near the end of the ring where the command breaks off, to continue at the start of the ring; 0: the
    // command does not wrap around.
    u32 wrap = 0;
    u32 first_value = 0;
  };
  // The state of the ring. Positions are in words. The engine may still read the words between `get` and `put`.
  struct RingState {
    std::array<Command, kMaxCommands> commands{};
    u32 oldest = 0, current = 0;
    bool is_open = false;
    u32 get = 0, put = 0, value_get = 0, value_put = 0;
  };

  Command& current() { return state_.commands[state_.current]; }
  u32 active_command_count() const { return static_cast<u32>(submitted_ - done_); }
  bool start_repeatable_command(RepeatableCommand& command, u32 values, u32 packets);
  RepeatableCommand* complete_repeatable_command();
  u32 usable_size();
  void ensure_pack_room_gated(u32 needed);
  void wrap_or_grow_buffer(u32 needed);
  void move_command_to_buffer_start();
  void check_space_for_values(u32 count) const;
  void open_command();
  u32 find_base_address_gated(u64 address, GXVPIODMAManager::WindowKind kind);
  std::span<u32> words() const { return buffer_.as<u32>(); }
  void append(u32 word) { words()[state_.put++] = word; }
  void write_inline(u64 address, std::span<const u32> values);
  void write_generic_registers(u64 address, std::span<const u32> values);
  void finish_cmd_gated(const Start& start = {});
  bool sleep_gated(const void* event);
  void wait_or_abort(const void* event);
  void run_completions();

  const Setup setup_;
  // `state_` usually describes the ring. While a pinned command (RepeatableCommand) is being created, `state_`
  // describes that command, and the ring's state is kept in `live_`.
  RingState state_, live_;
  IoMemory buffer_, values_, live_buffer_, live_values_;
  RepeatableCommand* pinned_ = nullptr;

  struct PendingCompletion {
    u64 due;  // the completion is called when this number of commands is complete
    CompletionCallback completion;
  };
  std::deque<PendingCompletion> completions_;
  u64 done_ = 0, submitted_ = 0;
};
