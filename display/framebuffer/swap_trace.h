// Writes the layers of swaps to the host's trace (display/library/trace.h).
#pragma once
#include "display/surfaces/displayed_data.h"

namespace GXV {

void trace_submission(const SwapRequest& request);  // called before the pipe checks the swap
void trace_completion(const SwapRequest& request, const DisplayedData& displayed);

}  // namespace GXV
