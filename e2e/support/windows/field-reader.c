/*
 * Wine has no PowerShell. In its place this answers what the script that reads the focused field would, for the
 * classic fields of Windows: one line of JSON for each line that comes over the socket.
 */
#include <winsock2.h>
#include <windows.h>
#include <stdio.h>
#include <string.h>

enum { LONGEST = 200000, PATIENCE_MS = 900 };

static WCHAR text[LONGEST + 1];
static char answer[LONGEST * 6 + 1000];

static int writeText(char *to, const WCHAR *from, int length) {
  int size = 0;
  for (int i = 0; i < length; i++) {
    WCHAR unit = from[i];
    int isPlain = unit >= 32 && unit < 127 && unit != '"' && unit != '\\';
    if (isPlain) to[size++] = (char)unit;
    else size += sprintf(to + size, "\\u%04x", unit);
  }
  return size;
}

static int describeFocus(void) {
  DWORD process = 0;
  GUITHREADINFO info = {sizeof info};
  GetGUIThreadInfo(GetWindowThreadProcessId(GetForegroundWindow(), &process), &info);
  HWND field = info.hwndFocus;
  char kind[100] = "";
  if (field) GetClassNameA(field, kind, sizeof kind);
  _strlwr(kind);
  if (!strstr(kind, "edit")) {
    return sprintf(answer, "{\"available\":true,\"isEditable\":false,\"processId\":%lu}\r\n", process);
  }
  DWORD start = 0, end = 0;
  DWORD_PTR length = 0;
  RECT place;
  SendMessageW(field, EM_GETSEL, (WPARAM)&start, (LPARAM)&end);
  SendMessageTimeoutW(field, WM_GETTEXT, LONGEST, (LPARAM)text, 0, PATIENCE_MS, &length);
  GetWindowRect(field, &place);
  int size = sprintf(answer,
                     "{\"available\":true,\"isPassword\":%s,\"isEditable\":true,\"hasSelection\":%s,"
                     "\"controlType\":\"Edit\",\"controlName\":\"\",\"controlId\":\"15\",\"className\":\"%s\","
                     "\"processId\":%lu,\"elementRect\":{\"x\":%ld,\"y\":%ld,\"width\":%ld,\"height\":%ld},"
                     "\"textSource\":\"value\",\"caretOffset\":%lu,\"text\":\"",
                     GetWindowLongW(field, GWL_STYLE) & ES_PASSWORD ? "true" : "false", start != end ? "true" : "false",
                     kind, process, place.left, place.top, place.right - place.left, place.bottom - place.top, start);
  size += writeText(answer + size, text, (int)length);
  return size + sprintf(answer + size, "\"}\r\n");
}

int main(int count, char **values) {
  if (count < 3 || strcmp(values[count - 2], "-Port")) return 1;
  WSADATA data;
  WSAStartup(MAKEWORD(2, 2), &data);
  SOCKET connection = socket(AF_INET, SOCK_STREAM, 0);
  struct sockaddr_in address = {AF_INET, htons((u_short)atoi(values[count - 1]))};
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  if (connect(connection, (struct sockaddr *)&address, sizeof address)) return 1;
  char next;
  while (recv(connection, &next, 1, 0) == 1) {
    if (next == '\n') send(connection, answer, describeFocus(), 0);
  }
  return 0;
}
