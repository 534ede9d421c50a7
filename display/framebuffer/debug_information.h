// Collects the state of the framebuffer to help find the cause of a wrong picture: the displayed layers, the waiting
// swaps and the history of the last swaps. The host requests it and reads it as an object in shared memory.
#pragma once
#include "display/framebuffer/swap_history.h"
#include "kit/objects/collections.h"

namespace GXV {

Ref<ZLKDictionary> describe_swap(const SwapRequest& request);
Ref<ZLKArray> describe_queue(const SwapList& queue);
Ref<ZLKDictionary> describe_history(const SwapHistory& history);

}  // namespace GXV
