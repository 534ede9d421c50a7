// Hardware settings of the neural engine's core and of the blocks around it. They are written once, and restored after
// the core has lost them.
#pragma once
#include <memory>
#include <span>

#include "kernel/devices/window.h"
#include "neural/engine/hardware/identification.h"
#include "neural/framework/objects/object.h"

struct sTunableTable {
  struct Entry {
    u32 offset, mask, value;
  };
  const char* name;
  u64 base;                   // physical address
  RegisterWindow& registers;  // mapped at the first use
  std::span<const Entry> entries;
};

class TunableManager : public CObject {
 public:
  static inline TunableManager* mInstance = nullptr;
  static TunableManager* Create(eQtxVersionID version, CObject* parent);
  TunableManager(const char* name, CObject* parent, u32 capacity);  // capacity 0: there are no tunables
  ~TunableManager() override { mInstance = nullptr; }

  void WriteTunables(const sTunableTable& table);
  void LoadTunables(const sTunableTable& table, bool reset);  // also saves the registers' current values
  void CompleteLoading() { is_complete_ = true; }
  void ReloadTunables();
  virtual void Reset() { ReloadTunables(); }
  virtual void updateDSID(u32, u32, u32) {}

 private:
  struct SavedValue {
    u64 address;
    u32 value;
  };
  bool has_tunables();

  const u32 capacity_;
  const std::unique_ptr<SavedValue[]> loaded_;
  u32 size_ = 0;
  bool is_complete_ = false;
};

class Y59TunableManager : public TunableManager {
 public:
  Y59TunableManager(u32 set, CObject* parent);
  void Reset() override;  // restores the settings of the blocks around the engine

 private:
  void writeCjqBorrel();
};
