#pragma once

void dump_pipes();  // logs the state of the shader cores once if the host has requested it
