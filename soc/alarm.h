// An action of a model at a later time, which can be moved or called off and ends with the model.
#pragma once
#include <memory>

#include "soc/surroundings.h"

namespace soc {

class Alarm {
 public:
  Alarm(Surroundings& chip, std::function<void()> action);
  ~Alarm();
  Alarm(const Alarm&) = delete;

  void set(Time delay);  // instead of the time that it was set to
  void cancel();
  bool is_set() const { return setting_ != nullptr; }

 private:
  Surroundings& chip_;
  std::function<void()> action_;
  std::shared_ptr<int> setting_;  // whoever finds another one comes too late
};

}  // namespace soc
