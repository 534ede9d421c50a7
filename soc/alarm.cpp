#include "soc/alarm.h"

#include <utility>

namespace soc {

Alarm::Alarm(ChipInterface& chip, std::function<void()> action) : chip_(chip), action_(std::move(action)) {}
Alarm::~Alarm() = default;

void Alarm::set(Time delay) {
  setting_ = std::make_shared<int>();
  chip_.schedule_after(delay, [this, setting = std::weak_ptr(setting_)] {
    if (setting.expired()) return;
    setting_.reset();
    action_();
  });
}

void Alarm::cancel() { setting_.reset(); }

}  // namespace soc
