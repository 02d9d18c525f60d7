#include "driver/programs/dynamic_library.h"
