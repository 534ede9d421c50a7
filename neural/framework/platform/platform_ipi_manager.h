// The doorbells between us and the host, 32 in either direction.
#pragma once
#include "kernel/devices/window.h"
#include "neural/framework/objects/object.h"

class CPlatformIPIManager : public CObject {
 public:
  static inline CPlatformIPIManager* instance = nullptr;

  CPlatformIPIManager(const char* name, CObject* parent);
  ~CPlatformIPIManager() override { instance = nullptr; }

  void Set(u32 doorbell);    // the host's
  void Clear(u32 doorbell);  // acknowledges ours
  int Pending(u32) const { return 0; }
  u32 rung() const;  // ours, a bit for each

 private:
  const Registers registers_;
};
