// The engine that writes the display's registers from commands in memory. Commands access the registers through eight
// windows, whose addresses are stored in registers of the engine. All streams of commands share these windows.
//
// All functions must be called in the gate of this object.
#pragma once
#include <array>
#include <optional>

#include "display/library/event_source.h"
#include "display/library/ref_counted.h"
#include "kernel/devices/window.h"

class GXVVelkoRegStmAPIODMA;

class GXVPIODMAManager : public RefCounted {
 public:
  struct Setup {
    RegisterWindow registers;  // the display's registers, already mapped
    u32 engine = 0x4'0000;     // offset of the engine's own registers
    u64 bus_base = 0;          // address of the display's registers on the engine's bus
    u32 line = GXV::UPInterruptEventSource::kNoInterrupt;
    bool has_short_bursts = true;
  };
  // Returns null if the version of the engine is unknown.
  static Ref<GXVPIODMAManager> create(const Setup& setup);

  explicit GXVPIODMAManager(const Setup& setup) : setup(setup) {}
  u32 type_tag() const override { return 'PDMG'; }

  void start_engine();  // discards commands that the engine has not completely executed
  void push(u64 address, u32 words);
  // Returns the value that starts a command.
  static constexpr u32 make_push_command(u32 words) { return words << 8 | 0x11; }
  void retire_commands(u32 count);  // `count`: commands completed since the last call
  u32 packet_version() const { return packet_version_; }

  // Returns the index of a window for the addresses whose upper bits are `number`. Returns nothing if all windows are
  // used by active commands. `used` has a bit for each window that the current command uses, and is updated.
  enum class WindowKind : u8 { registers, generic_registers, generic_memory };
  std::optional<u32> find_window(u32 number, WindowKind kind, u32& used);
  void release_windows(u32 used);

  const Setup setup;
  UPWorkloop gate;
  u32 completed = 0;                        // number of completed commands, modulo 64
  GXVVelkoRegStmAPIODMA* stream = nullptr;  // the stream whose commands are executed

 private:
  static constexpr u32 kWindowCount = 8;

  bool init();
  bool figure_hw_version();
  bool interrupt_filter();
  void interruptHandler();
  [[noreturn]] void report_bus_error() const;
  template <typename Register>
  Register read() const {
    return ::read<Register>(setup.registers, setup.engine);
  }
  template <typename Register>
  void write(Register value, u32 displacement = 0) const {
    ::write(setup.registers, value, setup.engine + displacement);
  }
  void write_window_register(u32 index) const;

  struct RegisterWindowState {
    // `users`: number of commands that use the window and are being created or executed.
    u32 number = 0, users = 0;
    bool is_generic = false;  // whether the window is used by commands of generic streams (commands.h)
  };
  std::array<RegisterWindowState, kWindowCount> windows_{};
  std::array<u32, 5> configuration_{};  // settings that the boot loader has written to the engine
  GXV::UPInterruptEventSource interrupt_;
  // `pending_` contains the interrupts that were not handled yet; it is accessed atomically.
  u32 packet_version_ = 1, pending_ = 0;
  bool is_running_ = false;
};
