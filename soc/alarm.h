// Runs an action of a model at a later time. The alarm can be set again or cancelled, and is cancelled when the model
// is destroyed.
#pragma once
#include <memory>

#include "soc/chip_interface.h"

namespace soc {

class Alarm {
 public:
  Alarm(ChipInterface& chip, std::function<void()> action);
  ~Alarm();
  Alarm(const Alarm&) = delete;

  void set(Time delay);  // replaces an earlier setting
  void cancel();
  bool is_set() const { return setting_ != nullptr; }

 private:
  ChipInterface& chip_;
  std::function<void()> action_;
  // Replaced by each new setting, so that events of earlier settings have no effect.
  std::shared_ptr<int> setting_;
};

}  // namespace soc
