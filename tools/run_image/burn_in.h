#pragma once

void show_burn_in();  // a panel that has worn for years, before and after the firmware knows its history
