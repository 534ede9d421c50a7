// Two registers: one switches power domains on, the other shows which domains are powered. A domain is powered some time
// after it was switched on.
#pragma once
#include "soc/chip_interface.h"
#include "soc/storage.h"

namespace soc {

class PowerGates : public RegisterStorage {
 public:
  struct Domain {
    u32 gate, powered;  // the domain's bit in each register
  };
  PowerGates(ChipInterface& chip, std::vector<Domain> domains) : chip_(chip), domains_(std::move(domains)) {}

  void write(u64 offset, int width, u64 value) override;

  RegisterStorage powered;

 private:
  ChipInterface& chip_;
  std::vector<Domain> domains_;
};

}  // namespace soc
