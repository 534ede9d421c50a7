// What the host's trace tells of the layers of a swap (display/library/trace.h).
#pragma once
#include "display/surfaces/displayed_data.h"

namespace GXV {

void trace_submission(const SwapRequest& request);  // before the pipe is asked whether it can show it
void trace_completion(const SwapRequest& request, const DisplayedData& displayed);

}  // namespace GXV
