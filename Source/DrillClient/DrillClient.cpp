#include "DrillClient/DrillClient.h"
