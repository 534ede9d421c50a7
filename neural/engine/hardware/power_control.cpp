#include "neural/engine/hardware/power_control.h"

#include "kernel/threads/wait.h"
#include "neural/framework/memory/memory_layout.h"
#include "neural/framework/platform/devices.h"
#include "neural/framework/reports/time_code.h"
#include "neural/framework/reports/trace_buffer.h"

namespace {
union DomainRegister {
  static constexpr u32 offset = 0, stride = 16;
  static constexpr u32 kOnRequest = 0x3FF, kOffRequest = 0x3F0;
  u32 word = 0;
  Field32<0, 7> is_on;
};

// Registers of the engine that lose their values without power. Each block begins with a control word.
struct RegisterBlock {
  u32 control, words;
};
constexpr RegisterBlock kSavedBlocks[] = {{0x5054, 4}, {0x9050, 10}, {0x9350, 10}};
constexpr u32 kDomainInUseValue = 5;

template <typename Visitor>
void for_each_saved_register(const RegisterBlock& block, u32*& saved, Visitor visit) {
  for (u32 i = 1; i <= block.words; ++i) visit(block.control + i * sizeof(u32), *saved++);
}
}  // namespace

CPowerControlService::CPowerControlService(const char* name, CObject* parent) : CObject(name, parent) {
  ZQM_ASSERT_TEXT(!instance, "instance == __null");
  instance = this;
}

CPowerControlService* CPowerControlService::Create(u32 chip, u32 revision, CObject* parent) {
  if ((chip >= 12 && chip <= 14) || (chip == 10 && revision))
    return new CPowerControlServiceQtxY59(map_registers(neural_engine_registers), parent);
  return new CPowerControlService("dummy", nullptr);
}

CPowerControlServiceQtxY59::CPowerControlServiceQtxY59(Registers engine, CObject* parent)
    : CPowerControlService("PowerControl_Y59", parent), engine_(engine) {}

void CPowerControlServiceQtxY59::SetPMUBaseAddress(u64 address) {
  if (!address) {
    NEURAL_TRACE(*this, "PMU Address is NULL");
    return;
  }
  RegisterWindow manager{address, kPowerDomainCount * DomainRegister::stride};
  if (address < sys_shared_base + sys_shared_size || address % sizeof(DomainRegister) ||
      KSQ_dev_map_registers(&manager) != KSQ_ST_OK) {
    ZQM_ERROR(*this, "there is no power manager: %p", reinterpret_cast<void*>(address));
    return;
  }
  ++times_set_;
  if (manager_.base) ZQM_ERROR(*this, "PMU address already set %d", times_set_);
  manager_ = manager;
  NEURAL_TRACE(*this, "PowerControlSet: pAddr=%p", reinterpret_cast<void*>(address));
  sleep_for(1000);
  NEURAL_TRACE(*this, "PowerControlSet: Delay 1ms, pPMUAddress %p", reinterpret_cast<void*>(address));
}

// Returns the domain's register. Stops the image if the domain is not in the state that the firmware has selected.
u32 CPowerControlServiceQtxY59::read_status(ePowerDomainId domain) const {
  ZQM_ASSERT_TEXT(domain < kPowerDomainCount,
                  "powerDomain >= PowerDomain_Id_Y59_QTX_START && powerDomain < PowerDomain_Id_Y59_QTX_END");
  const auto status = read<DomainRegister>(manager_, domain * DomainRegister::stride);
  if (is_on_[domain])
    ZQM_ASSERT_TEXT(status.is_on == 0xFF, "0xFF == (powerstatus & 0xFF)");
  else
    ZQM_ASSERT_TEXT(status.is_on == 0, "0x00 == (powerstatus & 0xFF)");
  return status.word;
}

bool CPowerControlServiceQtxY59::GetPowerStatus(ePowerDomainId domain) const {
  if (!manager_.base) return false;
  read_status(domain);
  NEURAL_TRACE(*this, "PowerControlGet: Domain: %d status %s", domain, is_on_[domain] ? "on" : "off");
  return is_on_[domain];
}

bool CPowerControlServiceQtxY59::PowerControl(ePowerDomainId domain, bool on) {
  if (!manager_.base) return false;
  const u32 status = read_status(domain);
  NEURAL_TRACE(*this, "PowerControlSet: Pre-set status: 0x%x, Target %s", status, on ? "True" : "False");
  if (is_on_[domain] == on) return true;
  const u64 place = domain * DomainRegister::stride;
  const u64 start = IspTimeCodeGet();
  write(manager_, DomainRegister{on ? DomainRegister::kOnRequest : DomainRegister::kOffRequest}, place);
  while (read<DomainRegister>(manager_, place).is_on != (on ? 0xFFu : 0u)) {
  }
  is_on_[domain] = on;
  const u32 switches = on ? ++switches_on_ : ++switches_off_;
  NEURAL_TRACE(*this, "PowerControlSet: Base %p index %d : 0x%x using %d ms",
               reinterpret_cast<void*>(physical_address(manager_.base)), domain,
               read<DomainRegister>(manager_, place).word,
               ClockToMicroSecondConvert(static_cast<u32>(IspTimeCodeGet() - start)) / 1000);
  NEURAL_TRACE(*this,
               on ? "PowerControlSet: Domain: %d On %d times, Used %d"
                  : "PowerControlSet: Domain: %d Off %d times, Used %d",
               domain, switches, static_cast<u32>(IspTimeCodeGet() - start));
  return true;
}

// Stops the image if a domain is not in this state. Called before the first access to the engine's registers, which
// would fail without power.
void CPowerControlServiceQtxY59::check_all_domains(bool on) const {
  for (u32 domain = 0; domain < kPowerDomainCount; ++domain)
    ZQM_ASSERT(GetPowerStatus(ePowerDomainId{domain}) == on);
}

bool CPowerControlServiceQtxY59::switch_all_domains(bool on) {
  for (u32 domain = 0; domain < kPowerDomainCount; ++domain) PowerControl(ePowerDomainId{domain}, on);
  return true;
}

bool CPowerControlServiceQtxY59::PowerUp() {
  if (!manager_.base) {
    NEURAL_TRACE(*this, "PMU address is not set");
    return false;
  }
  check_all_domains(false);
  switch_all_domains(true);
  u32* saved = saved_;
  for (const RegisterBlock& block : kSavedBlocks) {
    for_each_saved_register(block, saved,
                            [this](u32 at, u32 value) { write_register32(engine_.base + at, value); });
    write_register32(engine_.base + block.control, kDomainInUseValue);
  }
  return true;
}

bool CPowerControlServiceQtxY59::PowerDown() {
  if (!manager_.base) {
    NEURAL_TRACE(*this, "PMU address is not set");
    return false;
  }
  check_all_domains(true);
  u32* saved = saved_;
  for (const RegisterBlock& block : kSavedBlocks) {
    write_register32(engine_.base + block.control, 0);
    for_each_saved_register(block, saved,
                            [this](u32 at, u32& value) { value = read_register32(engine_.base + at); });
  }
  return switch_all_domains(false);
}

// Switches the engine off, since it is on when the chip has power again. If PowerDown() had already switched it off
// before the chip lost power, the engine's registers are not saved again: the saved values are still valid.
void CPowerControlServiceQtxY59::Reset() {
  const bool has_saved = !is_on();
  for (bool& domain : is_on_) domain = true;
  if (has_saved)
    switch_all_domains(false);
  else
    PowerDown();
}
