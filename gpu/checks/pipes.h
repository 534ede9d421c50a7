#pragma once

void dump_pipes();  // once, if the host wants to know what the shader cores are doing; into the log
