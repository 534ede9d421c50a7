#include "hub/framework/board/smc_outputs.h"

#include <cstring>

#include "common/fields.h"
#include "hub/framework/log.h"

void HMX_board_smc_gpio_write(u32 selector, u32 value, SMCKeyRequest::Completion completion, void* context) {
  constexpr u32 kKeys[] = {'gP23', 'gP26'};
  constexpr u32 kOff = 0x300'0000, kOn = 0x300'0001, kOnToo = 0x300'0003;
  union {
    u32 word;
    Field32<0, 7> level;
    Bit32<8> too;
    Field32<9, 11> other;
  } const wanted{value};
  const bool is_off = wanted.level == 0 && wanted.other == 0;
  const auto fail = [&](IoStatus status) {
    ignore(HMX_failure(status));
    if (completion) completion(context, status, nullptr, 0);
  };
  if (selector >= std::size(kKeys) || !(is_off || wanted.level == 1)) return fail(IoStatus::bad_argument);
  SMCKeyRequest request{.completion = completion,
                        .context = context,
                        .key = kKeys[selector],
                        .is_write = true,
                        .length = sizeof(u32)};
  const u32 word = is_off ? kOff : wanted.too ? kOnToo : kOn;
  std::memcpy(request.data.data(), &word, sizeof word);
  if (const IoStatus status = HMX_smc_request(request); status != IoStatus::ok) fail(status);
}
