// The doorbells between firmware and host, 32 in each direction.
#pragma once
#include "kernel/devices/window.h"
#include "neural/framework/objects/object.h"

class CPlatformIPIManager : public CObject {
 public:
  static inline CPlatformIPIManager* instance = nullptr;

  CPlatformIPIManager(const char* name, CObject* parent);
  ~CPlatformIPIManager() override { instance = nullptr; }

  void Set(u32 doorbell);    // rings a doorbell of the host
  void Clear(u32 doorbell);  // acknowledges a doorbell of the firmware
  int Pending(u32) const { return 0; }
  u32 pending_doorbells() const;  // returns a bit for each pending doorbell of the firmware

 private:
  const Registers registers_;
};
