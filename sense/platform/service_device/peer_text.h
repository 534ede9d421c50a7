// What the second sensing coprocessor says about itself; every device shows it to the host.
#pragma once

extern char peer_text_info[829];
