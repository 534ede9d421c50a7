// The register whose bits switch power domains on, and the one that shows which of them are powered.
#pragma once
#include "soc/storage.h"

namespace soc {

class PowerGates : public Storage {
 public:
  struct Domain {
    u32 gate, powered;  // a bit in each of the registers
  };
  explicit PowerGates(std::vector<Domain> domains) : domains_(std::move(domains)) {}

  void write(u64 offset, int width, u64 value) override;

  Storage powered;

 private:
  std::vector<Domain> domains_;
};

}  // namespace soc
