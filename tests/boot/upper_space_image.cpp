// image: TTBR_SELECT 2 ADDRESS_SPACE_LOG2 31
// The image of the start test, in the upper half of the address space.
#include "tests/boot/start_image.cpp"
