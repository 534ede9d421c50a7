#include "display/service/requests.h"

#include "display/service/boot_loader/interface.h"

void ignix_request(std::span<const std::byte> request) {
  std::size_t length;
  if (PYXIgnixInterface* const display = PYXIgnixInterface::instance())
    ignore(display->dispatch(request, {}, length));
}

float requested_display_nits() { return UnifiedPipeline::instance().pipe().brightness().requested_nits(); }

u64 als_function(u64 function, u64 data, u64 context) {
  auto& framebuffer = UnifiedPipeline::instance();
  return framebuffer.workloop.runAction(
      [&] { return framebuffer.pipe().handle_alss_message(function, data, context); });
}
