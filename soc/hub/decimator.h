// Converts the bit stream of a microphone into samples, in three stages. Each stage filters the signal and reduces its
// rate. The firmware writes the coefficients of the filters.
#pragma once
#include <array>
#include <functional>
#include <vector>

#include "soc/storage.h"

namespace soc {

class Decimator : public RegisterStorage {
 public:
  using Input = std::function<double()>;  // from -1 to 1

  u32 ratio() const;
  void load_coefficients();  // applies the filter coefficients that the driver has written
  double next(const Input& input);

 private:
  struct Stage {
    u32 ratio;
    std::vector<double> taps, latest;
  };
  double next(u32 stages, const Input& input);

  std::array<Stage, 3> stages_{};
};

}  // namespace soc
