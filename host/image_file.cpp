#include "host/macho.h"
