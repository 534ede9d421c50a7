// Two registers: one switches power domains on, the other shows which domains are powered.
#pragma once
#include "soc/storage.h"

namespace soc {

class PowerGates : public RegisterStorage {
 public:
  struct Domain {
    u32 gate, powered;  // the domain's bit in each register
  };
  explicit PowerGates(std::vector<Domain> domains) : domains_(std::move(domains)) {}

  void write(u64 offset, int width, u64 value) override;

  RegisterStorage powered;

 private:
  std::vector<Domain> domains_;
};

}  // namespace soc
