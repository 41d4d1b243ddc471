/*
 * Chance for programs that ask Windows 10 for it, which Wine 8 doesn't know yet.
 *
 * x86_64-w64-mingw32-gcc -shared -s -Os -o bcryptprimitives.dll bcryptprimitives.c -ladvapi32
 */
#include <windows.h>

BOOLEAN NTAPI SystemFunction036(void *bytes, ULONG count);

__declspec(dllexport) BOOL ProcessPrng(BYTE *bytes, SIZE_T count) { return SystemFunction036(bytes, count); }
