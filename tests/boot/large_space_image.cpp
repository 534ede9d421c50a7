// image: KERNEL release PAGE_SIZE 16384 TTBR_SELECT 1 ADDRESS_SPACE_LOG2 36
#include "tests/boot/start_image.cpp"
