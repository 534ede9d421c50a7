// Workloops that several services share, identified by their label. "main" exists from the beginning. Others are
// created at their first use, if the platform has defined them.
#pragma once
#include "kit/objects/collections.h"
#include "kit/work/workloop.h"

void register_shared_workloop(const char* label, Ref<ZLKWorkloop> workloop);
Ref<ZLKWorkloop> find_shared_workloop(const ZLKString& label);  // null if the label is unknown

// Adds definitions: dictionaries with "label", "priority" and "stacksize".
void define_workloops(Ref<ZLKArray> definitions);
