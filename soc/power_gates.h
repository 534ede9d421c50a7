// Two registers: one switches power domains on, the other shows which domains are powered. A domain is powered some time
// after it was switched on.
#pragma once
#include <deque>

#include "soc/alarm.h"
#include "soc/storage.h"

namespace soc {

class PowerGates : public RegisterStorage {
 public:
  struct Domain {
    u32 gate, powered;  // the domain's bit in each register
  };
  PowerGates(ChipInterface& chip, std::initializer_list<Domain> domains) {
    for (const Domain& domain : domains) domains_.emplace_back(*this, chip, domain);
  }

  void write(u64 offset, int width, u64 value) override;

  RegisterStorage powered;

 private:
  struct Ramp : Domain {
    Ramp(PowerGates& gates, ChipInterface& chip, const Domain& domain)
        : Domain(domain),
          end(chip, [&gates, bit = domain.powered] { gates.powered.set(0, gates.powered.get(0) | bit); }) {}
    Alarm end;
  };
  std::deque<Ramp> domains_;
};

}  // namespace soc
