// Powers the neural engine off while it is idle. The base class is for chips where the engine always has power.
#pragma once
#include "kernel/devices/window.h"
#include "neural/framework/objects/object.h"

class CPowerControlService : public CObject {
 public:
  static inline CPowerControlService* instance = nullptr;
  static CPowerControlService* Create(u32 chip, u32 revision, CObject* parent);
  ~CPowerControlService() override { instance = nullptr; }

  virtual void SetPMUBaseAddress(u64) {}  // address of the power manager's registers, from the host
  virtual bool is_on() const { return true; }
  // PowerUp() may only be called while the power is off, PowerDown() only while it is on. Both return false if the
  // power manager's address is not known yet.
  virtual bool PowerUp() { return true; }
  virtual bool PowerDown() { return true; }
  // Called when the chip has power again after it was off. The engine is then on, and this function switches it off.
  virtual void Reset() {}

 protected:
  CPowerControlService(const char* name, CObject* parent);
};

enum ePowerDomainId : u32 {
  PowerDomain_Id_Y59_QTX_BASE,
  PowerDomain_Id_Y59_QTX_SET1,
  PowerDomain_Id_Y59_QTX_SET2,
  PowerDomain_Id_Y59_QTX_SET3,
  kPowerDomainCount
};

class CPowerControlServiceQtxY59 : public CPowerControlService {
 public:
  CPowerControlServiceQtxY59(Registers engine, CObject* parent);

  void SetPMUBaseAddress(u64 address) override;
  bool is_on() const override { return is_on_[PowerDomain_Id_Y59_QTX_BASE]; }
  bool PowerUp() override;
  bool PowerDown() override;
  void Reset() override;

  bool GetPowerStatus(ePowerDomainId domain) const;
  bool PowerControl(ePowerDomainId domain, bool on);

 private:
  u32 read_status(ePowerDomainId domain) const;
  void check_all_domains(bool on) const;
  bool switch_all_domains(bool on);

  const Registers engine_;
  Registers manager_{RegisterWindow{0, 0, true}};  // base 0: not known yet
  bool is_on_[kPowerDomainCount] = {true, true, true, true};
  u32 times_set_ = 0, switches_on_ = 0, switches_off_ = 0;
  u32 saved_[24] = {};  // saved registers of the engine
};
