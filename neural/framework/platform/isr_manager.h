// Distributes interrupts to up to five handlers per interrupt number. The platform defines the numbers.
#pragma once
#include <memory>

#include "neural/framework/objects/object.h"

class CISRManager : public CObject {
 public:
  static inline CISRManager* instance = nullptr;

  // Called in interrupt context, the newest handler first. Returns 0 if the interrupt was for another handler.
  using Handler = int (*)(void* argument);
  using HandlerWithInterruptNumber = int (*)(void* argument, int number);

  CISRManager(const char* name, CObject* parent);
  ~CISRManager() override { instance = nullptr; }

  u32 Register(u32 number, Handler handler, void* argument) {
    return add(number, handler, nullptr, argument);
  }
  u32 Register(u32 number, HandlerWithInterruptNumber handler, void* argument) {
    return add(number, nullptr, handler, argument);
  }
  void Unregister(u32 identifier);  // takes the result of `Register`, which is 0 if there was no room

  void Stats(PrintFunction out, const char* title, bool is_delimited) const;
  void Info(PrintFunction out) const override;

  virtual void Mask(u32) {}
  virtual void Unmask(u32) {}
  virtual void ServiceRoutine(u64) {}

 protected:
  bool call_handlers(u32 number);  // returns whether a handler accepted the interrupt

 private:
  static constexpr u32 kGroupCount = 4, kInterruptsPerGroup = 32, kHandlersPerInterrupt = 5;
  struct Record {
    u32 identifier;
    Record* next;
    Handler handler;
    HandlerWithInterruptNumber number_handler;
    void* argument;
    u64 handled;
  };
  struct Slot {
    std::unique_ptr<Record[]> records;  // allocated at the first registration
    Record *free = nullptr, *active = nullptr;
    Record* next = nullptr;  // the next handler to call; updated if a handler unregisters it
    u64 registered = 0, served = 0;
  };

  u32 add(u32 number, Handler handler, HandlerWithInterruptNumber number_handler, void* argument);
  static void allocate_records(Slot& slot, u32 number);

  Slot slots_[kGroupCount * kInterruptsPerGroup];  // protected by masking interrupts
  u64 served_[kGroupCount] = {};
};
