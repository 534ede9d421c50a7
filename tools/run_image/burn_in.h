#pragma once

void show_burn_in();  // shows a worn panel before and after the firmware has received the panel's history
