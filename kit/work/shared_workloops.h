// Workloops that several services use, by their label. `main` is there from the start; others are made for the first
// who asks, if the platform has defined them.
#pragma once
#include "kit/objects/collections.h"
#include "kit/work/workloop.h"

void share_workloop(const char* label, Ref<ZLKWorkloop> workloop);
Ref<ZLKWorkloop> find_shared_workloop(const ZLKString& label);  // null: nobody knows it

// Dictionaries with "label", "priority" and "stacksize".
void define_workloops(Ref<ZLKArray> definitions);
