#include "ExportHost.c"
