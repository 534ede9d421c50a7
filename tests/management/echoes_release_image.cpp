// image: KERNEL release
#include "tests/management/echoes_image.cpp"
