#include "driver/programs/dynamic_loader.h"
