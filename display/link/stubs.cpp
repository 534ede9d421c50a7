#include <algorithm>
#include <iterator>

#include "display/link/link.h"
#include "display/pipeline/unified_pipeline.h"
#include "display/protocol/host_calls.h"

namespace {
using Input = std::span<const u8>;
using Output = std::span<u8>;

struct Stub {
  u32 selector;
  LinkStub answer;
};

// Targets in host_calls.inc
UnifiedPipeline& framebuffer() { return UnifiedPipeline::instance(); }
GXV::PropMgr& properties() { return framebuffer().pipe().properties; }
GXV::PipeColour& colour() { return framebuffer().pipe().colour(); }
GXV::GXVBlockManager& block_data() { return framebuffer().pipe().block_data; }

#define STUB(selector, call, answer)                                                                \
  {selector, [](Input input, Output output) {                                                       \
     return call.serve(input, output, []([[maybe_unused]] auto&&... arguments) { return answer; }); \
   }},
#define HOST_CALL(selector, target, operation, ...) \
  STUB(selector, host_calls::operation, target().operation(arguments...))
#define GATED_CALL(selector, target, operation, ...) \
  STUB(selector, host_calls::operation,              \
       framebuffer().workloop.runAction([&] { return target().operation(arguments...); }))
#define FIXED_CALL(selector, signature, ...) STUB(selector, (Call<selector, signature>()), __VA_ARGS__)

constexpr Stub kStubs[] = {
#include "display/protocol/host_calls.inc"
};
static_assert(std::ranges::adjacent_find(kStubs, std::greater_equal(), &Stub::selector) == std::end(kStubs),
              "the calls stand in order, each once");
}  // namespace

LinkStub link_rpc_lookup(u32 selector) {
  const Stub* const found = std::ranges::lower_bound(kStubs, selector, {}, &Stub::selector);
  return found != std::end(kStubs) && found->selector == selector ? found->answer : nullptr;
}
