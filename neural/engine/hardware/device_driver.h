// Base class of the neural engine's drivers.
#pragma once
#include "kernel/devices/window.h"
#include "neural/framework/objects/object.h"

class CDeviceDriver : public CObject {
 public:
  CDeviceDriver(const char* name, CObject* parent, Registers registers)
      : CObject(name, parent), registers_(registers) {}

  Registers registers() const { return registers_; }
  u64 count() const { return count_; }
  void add_work_count(u64 count) { count_ += count; }
  virtual int Reset() { return 0; }
  virtual bool Standby(bool) { return true; }

  // Writes a list of register settings: pairs of an offset and a value.
  void RegisterSettingsLoad(const void* settings, u64 size) const;

 private:
  const Registers registers_;
  u64 count_ = 0;
};
