// The route to the system management controller.
#pragma once

bool scm_comm_init();
