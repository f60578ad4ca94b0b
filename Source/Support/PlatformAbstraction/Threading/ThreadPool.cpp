#include "Support/PlatformAbstraction/Threading/ThreadPool.h"
