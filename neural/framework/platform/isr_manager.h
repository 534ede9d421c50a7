// Who is told of an interrupt: up to five for each number. The platform says what the numbers mean.
#pragma once
#include <memory>

#include "neural/framework/objects/object.h"

class CISRManager : public CObject {
 public:
  static inline CISRManager* instance = nullptr;

  // Called by interrupt handlers, the newest first. Not 0: it was the handler's.
  using Handler = int (*)(void* argument);
  using NumberHandler = int (*)(void* argument, int number);

  CISRManager(const char* name, CObject* parent);
  ~CISRManager() override { instance = nullptr; }

  u32 Register(u32 number, Handler handler, void* argument) {
    return add(number, handler, nullptr, argument);
  }
  u32 Register(u32 number, NumberHandler handler, void* argument) {
    return add(number, nullptr, handler, argument);
  }
  void Unregister(u32 identifier);  // what `Register` gave, unless it was 0: no room

  void Stats(Outputter out, const char* title, bool is_delimited) const;
  void Info(Outputter out) const override;

  virtual void Mask(u32) {}
  virtual void Unmask(u32) {}
  virtual void ServiceRoutine(u64) {}

 protected:
  bool serve(u32 number);  // whether it was anybody's

 private:
  static constexpr u32 kLines = 4, kSlots = 32, kRecords = 5;
  struct Record {
    u32 identifier;
    Record* next;
    Handler handler;
    NumberHandler number_handler;
    void* argument;
    u64 handled;
  };
  struct Slot {
    std::unique_ptr<Record[]> records;  // from the first registration on
    Record *free = nullptr, *active = nullptr;
    Record* next = nullptr;  // while one is served, which may unregister any of them
    u64 registered = 0, served = 0;
  };

  u32 add(u32 number, Handler handler, NumberHandler number_handler, void* argument);
  static void make_records(Slot& slot, u32 number);

  Slot slots_[kLines * kSlots];  // with interrupts masked
  u64 served_[kLines] = {};
};
