// image: KERNEL release PAGE_SIZE 16384 HEAP 0x80000
#include "tests/host/session_image.cpp"
