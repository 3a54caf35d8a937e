/*
 * Checks that global memory handles keep their size and contents, and that pointers which are no
 * handles are refused.
 */
#include <gtest/gtest.h>
#include <tvplatform/memory.h>

#include <cstring>

TEST(Memory, HandlesHoldTheirBytes) {
  HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE | GMEM_ZEROINIT | GMEM_DDESHARE, 5);
  ASSERT_TRUE(block);
  EXPECT_EQ(GlobalSize(block), 5u);
  EXPECT_EQ(GlobalFlags(block), 0u);
  ASSERT_TRUE(GlobalLock(block));
  EXPECT_EQ(std::memcmp(GlobalLock(block), "\0\0\0\0\0", 5), 0);
  std::memcpy(GlobalLock(block), "bytes", 5);
  EXPECT_TRUE(GlobalUnlock(block));
  // The bytes have to survive the unlock and be there at the next lock.
  EXPECT_EQ(std::memcmp(GlobalLock(block), "bytes", 5), 0);
  EXPECT_EQ(GlobalFree(block), nullptr);
}

TEST(Memory, KnowsWhatIsNoHandle) {
  HGLOBAL freed = GlobalAlloc(GMEM_MOVEABLE, 8);
  GlobalFree(freed);
  int local = 0;
  void* const inaccessible = reinterpret_cast<void*>(16);
  // A freed handle, a stack address, a low address and null must each be recognized without a
  // crash.
  for (void* pointer : {freed, static_cast<void*>(&local), inaccessible, static_cast<void*>(nullptr)}) {
    EXPECT_EQ(GlobalFlags(pointer), GMEM_INVALID_HANDLE);
    EXPECT_EQ(GlobalLock(pointer), nullptr);
    EXPECT_EQ(GlobalSize(pointer), 0u);
    // GlobalFree returns the handle itself on failure and null on success.
    EXPECT_EQ(GlobalFree(pointer), pointer);
  }
}
