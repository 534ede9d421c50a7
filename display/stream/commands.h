// Register writes as commands for the engine. They are packed into a ring in memory; what belongs together is one command,
// which the engine takes as a whole. At most eight are under way.
//
//   stream->write(offset, values);  ... again and again
//   stream->flush();                // the command is complete
//
// Values stand behind the word that says where they go; for a generic stream they lie in a ring of their own, and the command
// only points to them.
#pragma once
#include <deque>
#include <functional>

#include "display/memory/io_memory.h"
#include "display/stream/engine.h"
#include "display/stream/register_stream.h"

// A command that is built once and used again and again by its owner.
struct PinnedCommand {
  IoMemory commands, values;
  u32 length_word = 0;  // 0: it writes nothing
};
// What is written to the stream between the two makes it up; see RegisterSink. False: registers are written without commands.
bool begin_pinned_command(VelkoRegisterStream& stream, PinnedCommand& command, u32 values, u32 packets);
bool end_pinned_command(VelkoRegisterStream& stream);

class GXVVelkoRegStmAPIODMA : public RefCounted, public RegisterSink {
 public:
  static constexpr u32 kLeastWords = 2048;
  struct Setup {
    u32 words = 8192;
    bool is_generic = false;
    bool keeps_whole = false;  // otherwise a command that reaches the end of the ring goes on as another one
  };
  static Ref<GXVVelkoRegStmAPIODMA> create(Ref<GXVPIODMAManager> engine, Setup setup);

  GXVVelkoRegStmAPIODMA(Ref<GXVPIODMAManager> engine, const Setup& setup);
  u32 type_tag() const override { return 'PDMA'; }

  // To registers that follow each other. Enters the gate itself, and so does the next one.
  void write(u32 offset, std::span<const u32> values) override;
  // The engine starts the command at once, or somebody else when it is due.
  using Start = std::function<void(u64 address, u32 push_word)>;
  void flush(const Start& start = {}) {
    engine->gate.runAction([&] { flush_gated(nullptr, start); });
  }
  void writeBlock_gated(u64 offset, std::span<const u32> values);  // in one window

  struct Completion {
    void (*function)(void* context, u64 argument);
    void* context;
    u64 argument = 0;
  };
  // The completion is called when all commands so far are done.
  void flush_gated(const Completion* completion = nullptr, const Start& start = {});
  void flushWait_gated();
  void reset_gated();  // what is under way is forgotten

  // Until it is complete, everything goes into the pinned command and nothing to the engine. They enter the gate, too.
  bool pinned_buf_start(PinnedCommand& command, u32 values, u32 packets) override;
  PinnedCommand* pinned_buf_complete() override;

  void retired(u32 count);                                         // by the engine
  u64 device_address() const { return buffer_.device_address(); }  // of the ring
  bool uses_generic_packets() const { return setup_.is_generic; }
  const Ref<GXVPIODMAManager> engine;

 private:
  ~GXVVelkoRegStmAPIODMA() override;

  static constexpr u32 kCommands = 8;
  struct Command {
    u32 start = 0;
    u32 windows = 0;  // used
    u32 wrap = 0;     // where it has left the end of the ring; 0: it has not
    u32 first_value = 0;
  };
  // In words: what may be in use lies between `get` and `put`.
  struct State {
    std::array<Command, kCommands> commands{};
    u32 oldest = 0, current = 0;
    bool is_open = false;
    u32 get = 0, put = 0, value_get = 0, value_put = 0;
  };

  Command& current() { return state_.commands[state_.current]; }
  u32 under_way() const { return static_cast<u32>(submitted_ - done_); }
  bool start_pinned(PinnedCommand& command, u32 values, u32 packets);
  PinnedCommand* complete_pinned();
  u32 end_of_room();
  void ensure_pack_room_gated(u32 needed);
  void make_room_at_end(u32 needed);
  void move_to_start();
  void check_value_room(u32 count) const;
  void open_command();
  u32 find_base_address_gated(u64 address, GXVPIODMAManager::Window kind);
  std::span<u32> words() const { return buffer_.as<u32>(); }
  void append(u32 word) { words()[state_.put++] = word; }
  void write_inline(u64 address, std::span<const u32> values);
  void write_generic(u64 address, std::span<const u32> values);
  void finish_cmd_gated(const Start& start = {});
  bool sleep_gated(const void* event);
  void wait_or_stop(const void* event);
  void run_completions();

  const Setup setup_;
  State state_, live_;  // the latter while a pinned command is built
  IoMemory buffer_, values_, live_buffer_, live_values_;
  PinnedCommand* pinned_ = nullptr;

  struct Waiting {
    u64 due;  // commands done until then
    Completion completion;
  };
  std::deque<Waiting> completions_;
  u64 done_ = 0, submitted_ = 0;
};
