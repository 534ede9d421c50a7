#include "hub/framework/board/smc_setting.h"

#include <cstring>

#include "common/durations.h"

IoStatus SMCSetting::send(SMCKeyRequest::Completion completion, void* context) const {
  SMCKeyRequest request{
      .completion = completion, .context = context, .key = key_, .is_write = true, .length = length_};
  const u32 value = value_;
  std::memcpy(request.data.data(), &value, length_);
  return HMX_smc_request(request);
}

void SMCSetting::on_response(void* self, IoStatus status, const void*, u64) {
  if (status != IoStatus::no_space && status != IoStatus::timed_out) return;
  SMCSetting& setting = *static_cast<SMCSetting*>(self);
  if (!setting.again_.action) {
    setting.again_.init<&SMCSetting::retry_send>(&setting);
    RunLoop::getCurrent().addEventSource(setting.again_);
  }
  setting.again_.signal_after(kSecond);
}
