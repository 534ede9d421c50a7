// A service that exists from the beginning and has a fixed place in tree.h. It registers itself, and runs on the
// workloop that its properties specify:
//   "create-workloop"       true: on its own workloop
//   "use-workloop-thread"   the label of a shared workloop
#pragma once
#include "kit/services/service.h"

class ZLKDTService : public ZLKService {
  KIT_CLASS(ZLKDTService, ZLKService);

 public:
  constexpr explicit ZLKDTService(bool registers_on_start = true) : registers_on_start_(registers_on_start) {}

  bool start(ZLKService* provider) override;
  virtual bool handleStart(ZLKService*) { return true; }  // starts the subclass; returns false if it fails

 private:
  const bool registers_on_start_;
};
