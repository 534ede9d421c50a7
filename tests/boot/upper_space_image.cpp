// image: TTBR_SELECT 2 ADDRESS_SPACE_LOG2 31
#include "tests/boot/start_image.cpp"
