#pragma once

#include <cstdint>
#include <memory>

#include "core/GlobalTimeUtilsU.h"
#include "logging/StackTextU.h"

// Watches over long-lived objects that threads share: their constructors push, their destructors pop. A
// second destruction, or the use of one that is gone, is reported with the stacks of its life. This finds
// faults; it guards against none, since an object may go right after the answer.
namespace kestro {

void AllocationTrackingPush(const void* object) noexcept;
void AllocationTrackingPop(const void* object) noexcept;
// False when the object is known to be gone.
bool AllocationTrackingCheckIsValid(const void* object) noexcept;

struct TIndAllocInfo {
  TDateTime dtDateCreated = 0;
  TDateTime dtDateFree = 0;  // of the first release; 0 while alive
  TStackArr arCreateStack{};
  TStackArr arFreeStack{};
  int32_t nFreeCount = 0;
};

// Travels with WM_MEMORY_DEBUG_INFO to the files thread, which hands it to LogAllocationViolation.
struct TAllocationViolationRec {
  const void* pObject = nullptr;
  TIndAllocInfo aiInfo;
  bool bFreedTwice = false;
  TStackArr arCurrentStack{};
};
void LogAllocationViolation(const TAllocationViolationRec& violation);

}  // namespace kestro
