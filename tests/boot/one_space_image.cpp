// image: TTBR_SELECT 1 ADDRESS_SPACE_LOG2 39 KERNEL release
#include "tests/boot/start_image.cpp"
