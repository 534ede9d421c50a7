// image: KERNEL release PAGE_SIZE 16384
#include "tests/boot/start_image.cpp"
