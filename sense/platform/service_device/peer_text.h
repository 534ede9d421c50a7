// The second sensing coprocessor's description of itself, which every device returns to the host.
#pragma once

extern char peer_text_info[829];
