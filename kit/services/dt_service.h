// A service of the built-in tree that works where its node says, and registers by itself:
//   "create-workloop"       true: on a workloop of its own
//   "use-workloop-thread"   the label of a shared one
#pragma once
#include "kit/services/service.h"

class ZLKDTService : public ZLKService {
  KIT_CLASS(ZLKDTService, ZLKService);

 public:
  constexpr explicit ZLKDTService(bool registers_on_start = true) : registers_on_start_(registers_on_start) {}

  bool start(ZLKService* provider) override;
  virtual bool handleStart(ZLKService*) { return true; }  // what a subclass does; false: it cannot start

 private:
  const bool registers_on_start_;
};
