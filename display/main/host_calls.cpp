// Passes each call of the host to the right object, as defined in display/protocol/host_calls.inc.
#include "display/protocol/host_calls.h"

#include <algorithm>
#include <iterator>

#include "display/link/link.h"
#include "display/pipeline/unified_pipeline.h"
#include "display/registry/platform_functions.h"

namespace {
using CallInput = std::span<const u8>;
using CallOutput = std::span<u8>;

struct CallHandler {
  u32 selector;
  LinkCallHandler handler;
};

// The objects that host_calls.inc names as receivers of the calls
UnifiedPipeline& framebuffer() { return UnifiedPipeline::instance(); }
GXV::UPPipe& pipe() { return framebuffer().pipe(); }
GXV::PropMgr& properties() { return pipe().properties; }
GXV::PanelMeasurements& panel_measurements() { return pipe().panel_measurements(); }
GXV::RunModeManager& run_modes() { return pipe().run_modes(); }
GXV::PipeColourControl& colour() { return pipe().colour(); }
GXV::UPBlock_WPC_UC& white_point() { return pipe().white_point(); }
GXV::PanelBrightness& brightness() { return pipe().brightness(); }
PanelCompensation& compensation() { return pipe().compensation(); }
GXV::GXVBlockManager& block_data() { return pipe().block_data; }
GXV::UPBlock_Config& configuration() { return pipe().configuration(); }
GXV::UPBlock_Blend_v1& blender() { return pipe().blender(); }
GXV::UPBlock_VFTG_v1& timing_generator() { return pipe().timing_block(); }
GXV::PlatformFunctionRelay& platform_functions() { return GXV::PlatformFunctionRelay::instance(); }
GXV::UPBlock_BICS_v4& burn_in() { return pipe().burn_in(); }

#define CALL_HANDLER(selector, call, answer)                                                        \
  {selector, [](CallInput input, CallOutput output) {                                               \
     return call.serve(input, output, []([[maybe_unused]] auto&&... arguments) { return answer; }); \
   }},
#define HOST_CALL(selector, target, operation, ...) \
  CALL_HANDLER(selector, host_calls::operation, target().operation(arguments...))
#define OVERLOADED_CALL(selector, target, operation, signature, ...)                      \
  {selector, [](CallInput input, CallOutput output) {                                     \
     const auto act = [](auto... arguments) { return target().operation(arguments...); }; \
     return host_calls::operation.serve(input, output, act) ||                            \
            Call<selector, __VA_ARGS__>().serve(input, output, act);                      \
   }},
#define GATED_CALL(selector, target, operation, ...) \
  CALL_HANDLER(selector, host_calls::operation,      \
               framebuffer().workloop.runAction([&] { return target().operation(arguments...); }))
#define GET_CALL(selector, target, member, ...) CALL_HANDLER(selector, host_calls::member, +target().member)
#define SET_CALL(selector, target, member, ...) \
  CALL_HANDLER(selector, host_calls::member, void(((target().member = arguments), ...)))
#define ALIAS_CALL(code, operation)                                         \
  {code, [](CallInput input, CallOutput output) {                           \
     return link_rpc_lookup(host_calls::operation.selector)(input, output); \
   }},
#define FIXED_RESULT_CALL(selector, signature, ...) \
  CALL_HANDLER(selector, (Call<selector, signature>()), __VA_ARGS__)

constexpr CallHandler kCallHandlers[] = {
#include "display/protocol/host_calls.inc"
};
static_assert(std::ranges::adjacent_find(kCallHandlers, std::greater_equal(), &CallHandler::selector) ==
                  std::end(kCallHandlers),
              "the calls stand in order, each once");
}  // namespace

LinkCallHandler link_rpc_lookup(u32 selector) {
  const CallHandler* const found =
      std::ranges::lower_bound(kCallHandlers, selector, {}, &CallHandler::selector);
  return found != std::end(kCallHandlers) && found->selector == selector ? found->handler : nullptr;
}
