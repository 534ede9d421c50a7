#pragma once

void show_first_picture();  // shows the boot loader's picture, and how the host's driver takes over
