// Makes samples of a microphone's bits, as the filter says that its driver writes: in three stages, of which each leaves out
// all but one of so many.
#pragma once
#include <array>
#include <functional>
#include <vector>

#include "soc/storage.h"

namespace soc {

class Decimator : public Storage {
 public:
  using Input = std::function<double()>;  // 1 is the loudest

  u32 ratio() const;
  void restart();  // with the filter that it has now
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
