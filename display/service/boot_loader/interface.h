// Requests of the boot loader, and of services of this image that speak as it does: each is checked, done and answered.
#pragma once
#include "common/bytes.h"
#include "common/io_status.h"
#include "display/service/boot_loader/boot_display.h"

class PYXIgnixInterface {
 public:
  static void start();
  static PYXIgnixInterface* instance();  // null until there is a display

  explicit PYXIgnixInterface(UnifiedPipeline& framebuffer) : display_(framebuffer) {}

  // It may take until a swap is over.
  static bool waits(std::span<const std::byte> request);

  // `length` is that of the answer, which is 0 for most requests.
  IoStatus dispatch(std::span<const std::byte> request, std::span<u8> response, std::size_t& length);

 private:
  BootDisplay display_;
};
