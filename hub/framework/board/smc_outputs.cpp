#include "hub/framework/board/smc_outputs.h"

#include <iterator>

#include "common/fields.h"
#include "hub/framework/board/smc_setting.h"
#include "hub/framework/log.h"

namespace {
constinit SMCSetting outputs[] = {{'gP23', sizeof(u32)}, {'gP26', sizeof(u32)}};
}  // namespace

void HMX_board_smc_gpio_write(u32 selector, u32 value, SMCKeyRequest::Completion completion, void* context) {
  constexpr u32 kOff = 0x300'0000, kOn = 0x300'0001, kOnWithFlag = 0x300'0003;
  union {
    u32 word;
    Field32<0, 7> level;
    Bit32<8> has_flag;
    Field32<9, 11> zero_if_off;
  } const wanted{value};
  const bool is_off = wanted.level == 0 && wanted.zero_if_off == 0;
  const auto fail = [&](IoStatus status) {
    ignore(HMX_failure(status));
    if (completion) completion(context, status, nullptr, 0);
  };
  if (selector >= std::size(outputs) || !(is_off || wanted.level == 1)) return fail(IoStatus::bad_argument);
  const u32 word = is_off ? kOff : wanted.has_flag ? kOnWithFlag : kOn;
  if (const IoStatus status = outputs[selector].write(word, completion, context); status != IoStatus::ok)
    fail(status);
}
