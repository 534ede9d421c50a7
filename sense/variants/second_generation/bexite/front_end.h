// The optical front end. Its thread sets the chip up after every reset, lets it measure while light is wanted, and
// passes the frames to the clients:
//
//   sequencer -> process_frame() -> clients
//
// Other threads only request a restart, changed settings (registers.h), or light for one of the chip's two measuring
// units, which are called resources.
#pragma once
#include <array>

#include "sense/front_ends/chip_link.h"
#include "sense/front_ends/command_batch.h"
#include "sense/front_ends/command_words.h"
#include "sense/front_ends/front_end.h"
#include "sense/platform/comm_status.h"
#include "sense/variants/second_generation/bexite/frame.h"

// Callbacks of a client that receives the frames; they run on the front end's thread. `is_stable`: everything that was
// written to the chip is in force.
struct BexiteClient {
  u32 (*on_frame)(const bexite_frame_record* record, bool is_stable);
  u32 (*on_restart)();             // called when the chip is ready for the first time, not after later resets
  void (*on_request)() = nullptr;  // called after wake(), which announces new requests
};

// How the chip is set up after a reset.
struct BexiteTrims {
  static constexpr u32 kMaxTrimA = 15, kMaxTrimB = 63;
  u8 a = 0, b = 31;
  bool are_valid() const { return a <= kMaxTrimA && b <= kMaxTrimB; }
};

// Commands that the host sends to the chip directly. If the last one writes a window (a block of words for the chip's
// window port), the list is sent as a single command, without an end mark and checksums.
struct BexiteCommandBatch : CommandBatch<400> {
  bool ends_with_window_function;

  void clear() {
    CommandBatch::clear();
    ends_with_window_function = false;
  }
};

// The commands that fetch a frame: they read the status and the samples, clear the status, and read the chip's
// monitoring value.
constexpr std::array<u16, BexiteFrame::kWordCount> kBexiteFrameFetchCommands = [] {
  std::array<u16, BexiteFrame::kWordCount> words{};
  words[0] = chip_command(kReadRegisters, 0x2C, 3);
  words[4] = chip_command(kStreamFromPort, 0xFD);
  words[197] = chip_command(kWriteRegisters, 0x2C, 3);
  words[198] = words[199] = words[200] = 0xFFFF;
  words[201] = chip_command(kReadRegisters, 0xF2);
  words[204] = kEndOfCommands;
  return words;
}();

class BexiteFrontEnd final : public FrontEnd {
 public:
  enum State : u32 {
    kReset,           // until a frame reports that the chip is ready
    kBadTrims,        // until the host sets other trims and resets the chip
    kFirstStartStep,  // the first of the three steps of the chip's start; the chip confirms each of them
    kLastStartStep = 4,
    kStopping = 6,  // until a frame confirms the stop
    kIdle = 8,
    kRunning = 10
  };

  constexpr explicit BexiteFrontEnd(Sequencer& sequencer)
      : FrontEnd(frames_, kOpticalThreadProbe),
        chip_(sequencer, kCommandChannel, false),
        frames_(sequencer, kFrameChannel, commands_, ring_.words, overflows_,
                {.channel = kChannel, .name = "bexite_pri INT"}) {}

  [[nodiscard]] bool start(u32 watchdog);
  // Returns false if there are four clients already.
  [[nodiscard]] bool add_client(const BexiteClient& client);

  State state() const { return must_restart() ? kReset : state_; }
  bool is_started() const { return state() > kLastStartStep; }
  // A resource is one of the chip's two measuring units. Each measures from its start to its stop, and the chip runs
  // while at least one of them measures.
  void request_start(u32 resource);
  void request_stop(u32 resource) { is_light_requested_[resource] = false; }
  bool is_light_requested() const { return is_light_requested_[0] || is_light_requested_[1]; }
  // Writes the changed registers: now or, while the chip measures, after the next frame. In the direct mode, in which
  // the host controls the chip, first sends the commands that the host has queued.
  CommStatus apply_settings();

  // Writes the window function and all registers, which the chip needs after each start, and after the host has
  // controlled it directly.
  CommStatus write_all_settings();

  // These two functions are only used by the host's requests.
  CommStatus read_registers(u32 address, std::span<u16> values);
  CommStatus read_window_function(std::span<u16, 256> window);

  BexiteCommandBatch batch{};
  BexiteTrims trims;
  bool checks_start = true;  // starts the chip step by step, and waits until the chip has confirmed each step
  bool sends_raw_frames = false;
  bool has_strobe = false;  // a pin signals each received frame

  u16 monitor = 0;  // content of the chip's monitor register (0xF2) in the last frame

 private:
  static constexpr u32 kCommandChannel = 3, kFrameChannel = 4;
  static constexpr ChipChannel kChannel{
      .parameter = 4, .line = 3, .first_time = 1, .second_time = 1, .frequency = 16'000'000};

  void count(Fault fault) override;
  void record_queue_level(u32 max_queued, u32 rise) override;
  void power_cycle() override;
  bool is_idle() const override { return state_ == kIdle; }
  void handle_request() override;
  bool process_next_frame() override;

  void process_frame(const BexiteFrame& frame);
  void update_state(const BexiteFrame& frame);
  void start_bring_up(u16 status);
  void continue_start(u16 confirmed_steps);
  void bexite_pri_configure();
  void resume_after_reset();
  void bexite_pri_start();
  void check_stop_confirmation();
  void bexite_pri_dispatch();
  void write_pending_settings();
  void apply_changes();
  void set_trims();
  bool write_settings();
  bool set(const RegisterField& field, u32 value);
  CommStatus bexite_pri_flush();
  CommStatus send_host_commands_and_settings();
  CommStatus restart_if_failed(bool is_answered);
  std::span<const BexiteClient> clients() const { return std::span(clients_).first(client_count_); }

  ChipLink chip_;
  alignas(64) std::array<u16, BexiteFrame::kWordCount> commands_ = kBexiteFrameFetchCommands;
  FrontEndFrameBuffer<BexiteFrame> ring_{};
  SaturatingCounter overflows_;
  FrameChannel frames_;
  BexiteClient clients_[4] = {};
  u32 client_count_ = 0;

  State state_ = kReset;
  bool is_light_requested_[kBexiteResourceCount] = {}, has_light_[kBexiteResourceCount] = {};
  bool has_been_up_ = false;
  bool has_written_ = false;  // whether there are changes that no frame has confirmed
  // The host has requested to write the changed registers after the next frame; only used in the direct mode.
  bool apply_is_due_ = false;
  // Has received a frame. The first one may be bad, since the chip's state was unknown.
  bool has_received_frame_ = false;
  u32 frames_since_stop_ = 0;
  BexiteFrame received_{};
};
