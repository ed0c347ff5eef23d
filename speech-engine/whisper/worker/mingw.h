#ifdef _WIN32
#include <immintrin.h>
#include <windows.h>

/* What the headers of MinGW lack before version 11. */
#define THREAD_POWER_THROTTLING_CURRENT_VERSION 1
#define THREAD_POWER_THROTTLING_EXECUTION_SPEED 1
typedef struct {
  unsigned long Version, ControlMask, StateMask;
} THREAD_POWER_THROTTLING_STATE;

/* Whisper's threads wait for each other without a pause. Beside busy programs the one that they wait for may have no
   processor, so that after a while each offers its own. */
static inline void pauseOrGiveWay(void) {
  static __thread unsigned count;
  if (++count % 2048) __builtin_ia32_pause();
  else SwitchToThread();
}
#define _mm_pause pauseOrGiveWay
#endif
