#include "display/av/held_service.h"

bool HeldService::open(ZLKService& client) {
  return getWorkloop()->runAction([&] {
    const auto provider = getProvider();
    const bool is_first = !isOpen();
    if (!provider || (is_first && !provider->open(*this))) return false;
    if (ZLKService::open(client)) return true;
    if (is_first) provider->close(*this);
    return false;
  });
}

void HeldService::close(ZLKService& client) {
  getWorkloop()->runAction([&] {
    if (!isOpen(&client)) return;
    ZLKService::close(client);
    if (isOpen()) return;
    if (const auto provider = getProvider()) provider->close(*this);
    ZLKWorkloop::wakeup(this);
    if (ends_when_closed_) terminate();
  });
}

void HeldService::end() {
  getWorkloop()->runAction([&] {
    ends_when_closed_ = isOpen();
    if (!ends_when_closed_) terminate();
  });
}
