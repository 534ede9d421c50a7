// The framebuffer's state for whoever looks for the reason of a wrong picture: what is on the glass, what waits, what
// became of the last swaps. The host asks for it, and reads it as an object in memory that it shares.
#pragma once
#include "display/framebuffer/swap_history.h"
#include "display/surfaces/displayed_data.h"
#include "kit/objects/collections.h"

namespace GXV {

Ref<ZLKDictionary> describe_displayed(const DisplayedData& displayed);
Ref<ZLKDictionary> describe_swap(const SwapRequest& request);
Ref<ZLKArray> describe_queue(const SwapList& queue);
Ref<ZLKDictionary> describe_history(const SwapHistory& history);

}  // namespace GXV
