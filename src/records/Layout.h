/* Asserts records whose bytes others rely on: hosts, files, both builds. Usable from C and from C++.
 *
 *   KESTRO_LAYOUT(TKrellResult, 24, 16);            size on x86-64, on x86
 *   KESTRO_OFFSET(TKrellResult, Message, 16, 12);   offset on x86-64, on x86
 */
#pragma once

#include <assert.h>
#include <stddef.h>

#ifdef __i386__
#define KESTRO_BY_BUILD(x64, x86) (x86)
#else
#define KESTRO_BY_BUILD(x64, x86) (x64)
#endif

#define KESTRO_LAYOUT(Record, x64, x86) \
  static_assert(sizeof(Record) == KESTRO_BY_BUILD(x64, x86), "size of " #Record)
#define KESTRO_OFFSET(Record, Field, x64, x86) \
  static_assert(offsetof(Record, Field) == KESTRO_BY_BUILD(x64, x86), "offset of " #Record "." #Field)
