// The engine that writes the display's registers out of commands in memory. Commands reach registers through windows,
// whose places it holds in eight registers of its own; all its streams share them.
//
// Everything belongs to the gate of its workloop.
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
    RegisterWindow registers;  // of the display, mapped
    u32 engine = 0x4'0000;     // where its own ones lie among them
    u64 bus_base = 0;          // where they lie for the engine
    u32 line = GXV::UPInterruptEventSource::kNoLine;
    bool has_short_bursts = true;
  };
  static Ref<GXVPIODMAManager> create(const Setup& setup);  // null: an unknown kind of engine

  explicit GXVPIODMAManager(const Setup& setup) : setup(setup) {}
  u32 type_tag() const override { return 'PDMG'; }

  void start_engine();  // also again: what it has not done is forgotten
  void push(u64 address, u32 words);
  static constexpr u32 push_word(u32 words) { return words << 8 | 0x11; }  // with which a command starts
  void retire_commands(u32 count);                                         // they are done
  u32 packet_version() const { return packet_version_; }

  // The window register through which a command reaches a place. `used` has a bit for each that the command uses
  // already. None: all are in use by commands under way.
  enum class Window : u8 { registers, generic_registers, generic_memory };
  std::optional<u32> find_window(u32 number, Window kind, u32& used);
  void release_windows(u32 used);

  const Setup setup;
  UPWorkloop gate;
  u32 completed = 0;                        // commands, modulo 64
  GXVVelkoRegStmAPIODMA* stream = nullptr;  // whose commands are retired

 private:
  static constexpr u32 kWindows = 8;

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
  void write_window(u32 index) const;

  struct WindowState {
    u32 number = 0, users = 0;  // commands that are open or under way
    bool is_generic = false;    // commands carry whole addresses
  };
  std::array<WindowState, kWindows> windows_{};
  std::array<u32, 5> configuration_{};  // as the boot loader has left it
  GXV::UPInterruptEventSource interrupt_;
  u32 packet_version_ = 1, pending_ = 0;  // interrupts; changed atomically
  bool is_running_ = false;
};
