#pragma once

void dump_pipes();  // logs the state of all shader cores (pipes), once for each request of the host
