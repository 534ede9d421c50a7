// The pins of the always-on block. Each has a register. The pins' interrupts share seven lines; each line serves a
// group of pin banks.
#pragma once
#include "kernel/devices/device.h"
#include "kernel/time/timer.h"

// The use of a pin: the first byte of its configuration word.
enum KSQ_pin_mode : u8 {
  KSQ_PIN_INPUT = 0,
  KSQ_PIN_DRIVEN = 1,
  KSQ_PIN_IS_HIGH = 2,  // interrupt modes from here to KSQ_PIN_CHANGES
  KSQ_PIN_IS_LOW = 3,
  KSQ_PIN_RISES = 4,
  KSQ_PIN_FALLS = 5,
  KSQ_PIN_CHANGES = 6,     // rises or falls
  KSQ_PIN_FUNCTION_1 = 7,  // functions of other blocks of the chip
  KSQ_PIN_FUNCTION_2 = 8,
  KSQ_PIN_FUNCTION_3 = 9,
  KSQ_PIN_OFF = 11,
  KSQ_PIN_OUTPUT = 12,
};
enum KSQ_pin_pull : u32 {
  KSQ_PIN_PULL_OFF = 0,
  KSQ_PIN_PULL_UP = 1,
  KSQ_PIN_PULL_DOWN = 2,
  KSQ_PIN_PULL_UP_2 = 3,  // the same as KSQ_PIN_PULL_UP
  KSQ_PIN_PULL_UNCHANGED = 4,
};
union KSQ_pin_configuration {
  u32 word = 0;
  Field32<0, 7> mode;
  Bit32<8> level;
  Field32<9, 11> pull;    // KSQ_pin_pull
  Field32<12, 13> bit13;  // for bit 13 of the pin's register; 0: unchanged, 1 and 3: cleared, 2: set
  Field32<16, 19> drive;  // 0: unchanged
  Field32<20, 21> bit14;  // for bit 14 of the pin's register; 0: unchanged, 1: cleared, 2 and 3: set
};

enum KSQ_pin_interrupt_mode : u8 {
  KSQ_PIN_STEADY = 0,
  KSQ_PIN_BOUNCES = 1,  // the pin causes at most one interrupt per settling time
};
struct KSQ_pin_interrupt {
  u8 mode;  // KSQ_pin_interrupt_mode
  void (*handler)(void* context);
  void* context;
  u32 settle_time;  // in microseconds; 0: one millisecond
};

struct PinSettings {
  static constexpr u32 kGroupCount = 7;

  u32 first_line = 0x1'002D;  // line of the first group
  u32 reserved_groups = 0;    // a bit for each group that another processor uses
};

struct PinController : KSQ_dev_handle, PinSettings {
  constexpr PinController(const RegisterWindow& window, const PinSettings& settings);

  KSQ_status start();
  KSQ_status control(u32 selector, u64 argument, void* result);

  // Sets up a pin. For an interrupt mode, `interrupt` must describe the handler; it is copied, and the function may
  // allocate memory.
  KSQ_status configure(u32 pin, u32 configuration, const KSQ_pin_interrupt* interrupt);
  KSQ_status set_level(u32 pin, u32 level);
  KSQ_status get_level(u32 pin, u8* level);
  // Switches a pin's interrupts off or on. The pin must have been configured with an interrupt mode.
  KSQ_status set_interrupt_masked(u32 pin, u32 is_masked);

 private:
  static constexpr u32 kMaxInterrupts = 10, kNoGroup = 7;

  struct Interrupt : KSQ_pin_interrupt {
    PinController* controller;
    bool in_use, is_masked;
    u32 pin;
    u8 pin_mode;
    _ksq_timer_call settled;
  };
  struct Group {
    PinController* controller;
    u32 banks;  // a bit for each bank of pins whose interrupts belong to this group
  };

  Interrupt* find(u32 pin);
  Interrupt* allocate_interrupt(u32 pin, u8 pin_mode, const KSQ_pin_interrupt& descriptor);
  void release(u32 pin, u32 group);
  u32 choose_group(u32 bank) const;
  void add_bank_to_group(u32 bank);
  void enable_group_interrupt(u32 group);
  void handle_group_interrupt(u32 group);
  bool handle_pending_pins(u32 group, u32 banks);
  void start_debounce(Interrupt& interrupt);
  void set_mode(u32 pin, u32 mode);

  Group groups_[kGroupCount]{};
  Interrupt interrupts_[kMaxInterrupts]{};
};

extern const KSQ_dev_method kPinMethods[7];
constexpr PinController::PinController(const RegisterWindow& window, const PinSettings& settings)
    : KSQ_dev_handle(window, kPinMethods), PinSettings(settings) {}
