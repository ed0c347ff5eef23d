/* In the recorder's place: plays the WAV file that MICROPHONE_WAV names at the pace of speech, then silence. */
#include <fcntl.h>
#include <io.h>
#include <stdio.h>
#include <stdlib.h>
#include <windows.h>

enum { HEADER_BYTES = 44, CHUNK_BYTES = 1024, CHUNK_MS = 32 };

int main(void) {
  FILE *file = _wfopen(_wgetenv(L"MICROPHONE_WAV"), L"rb");
  if (!file || fseek(file, HEADER_BYTES, SEEK_SET)) {
    fputs("MICROPHONE_WAV names no file\n", stderr);
    return 2;
  }
  const char *given = getenv("MICROPHONE_SPEED");
  double speed = given && atof(given) > 0 ? atof(given) : 1;
  _setmode(_fileno(stdout), _O_BINARY);
  ULONGLONG started = GetTickCount64();
  for (int count = 0, isSilent = 0;; count++) {
    char chunk[CHUNK_BYTES] = {0};
    if (!isSilent && fread(chunk, 1, CHUNK_BYTES, file) < CHUNK_BYTES) {
      isSilent = 1;
      fputs("The recording has been played\n", stderr);
      fflush(stderr);
    }
    if (fwrite(chunk, 1, CHUNK_BYTES, stdout) != CHUNK_BYTES || fflush(stdout)) return 0;
    LONGLONG early = started + (ULONGLONG)(count * CHUNK_MS / speed) - GetTickCount64();
    if (early > 0) Sleep((DWORD)early);
  }
}
