// Checks, carries out and answers the requests of the host's boot loader. Services of this image also send requests in
// this format.
#pragma once
#include "common/bytes.h"
#include "common/io_status.h"
#include "display/service/boot_loader/boot_display.h"

class PYXIgnixInterface {
 public:
  static void start();
  static PYXIgnixInterface* instance();  // null until the display exists

  explicit PYXIgnixInterface(UnifiedPipeline& framebuffer) : display_(framebuffer) {}

  // Returns whether the request may have to wait for the end of a swap.
  static bool request_may_block(std::span<const std::byte> request);

  // Carries out a request and writes the answer to `response`. `length` receives the size of the answer, which is 0 for
  // most requests.
  IoStatus dispatch(std::span<const std::byte> request, std::span<u8> response, std::size_t& length);

 private:
  BootDisplay display_;
};
