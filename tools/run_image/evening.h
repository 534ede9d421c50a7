#pragma once

void show_evening();  // how bright the display is while the light around the watch changes, on a raised wrist and a resting one
