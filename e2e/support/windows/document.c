/*
 * Wine has no UI Automation that tells of text. In its place this describes one document in the program in front: the
 * file C:\document holds the offset of its caret, how much is selected behind it, a line break, and the text in
 * UTF-16. Each object is a list of functions in the order of its interface, of which only those exist that the program
 * needs.
 */
#include <windows.h>
#include <oleauto.h>
#include <stdio.h>
#include <stdlib.h>

typedef struct Object {
  void **functions;
  int start, end, references;
} Object;

static WCHAR *text;
static int length, caret, selected, living;

static void *functionsOf[7][50];
enum { SYSTEM, ELEMENT, TEXT_PATTERN, LIST, RANGE, WALKER, LABEL };

static Object *make(int kind, int start, int end) {
  Object *object = malloc(sizeof *object);
  *object = (Object){functionsOf[kind], start, end, 1};
  living++;
  return object;
}

static ULONG WINAPI release(Object *self) {
  if (--self->references) return self->references;
  living--;
  free(self);
  return 0;
}
static HRESULT WINAPI missing(Object *self) { return E_NOTIMPL; }
static HRESULT giveText(BSTR *answer, const WCHAR *from, int count) {
  *answer = SysAllocStringLen(from, count);
  return S_OK;
}

static HRESULT WINAPI focusedElement(Object *self, Object **answer) {
  FILE *file = fopen("C:\\document", "rb");
  *answer = NULL;
  if (!file) return S_OK;
  fscanf(file, "%d %d\n", &caret, &selected);
  text = realloc(text, 8000000);
  length = (int)fread(text, 2, 4000000, file);
  fclose(file);
  *answer = make(ELEMENT, 0, 0);
  return S_OK;
}
static HRESULT WINAPI pattern(Object *self, int which, Object **answer) {
  *answer = which == 10014 ? make(TEXT_PATTERN, 0, 0) : NULL;
  return S_OK;
}
static HRESULT WINAPI processId(Object *self, int *answer) { return *answer = GetCurrentProcessId(), S_OK; }
static HRESULT WINAPI controlType(Object *self, int *answer) { return *answer = 50030, S_OK; }
static HRESULT WINAPI yes(Object *self, BOOL *answer) { return *answer = TRUE, S_OK; }
static HRESULT WINAPI no(Object *self, BOOL *answer) { return *answer = FALSE, S_OK; }
static HRESULT WINAPI none(Object *self, void **answer) { return *answer = NULL, S_OK; }
static HRESULT WINAPI walker(Object *self, Object **answer) { return *answer = make(WALKER, 0, 0), S_OK; }
static HRESULT WINAPI previous(Object *self, Object *of, Object **answer) { return *answer = make(LABEL, 0, 0), S_OK; }
static HRESULT WINAPI textType(Object *self, int *answer) { return *answer = 50020, S_OK; }
/** How many objects live besides the system, the element, the walker and this: all that an earlier reading left behind. */
static HRESULT WINAPI labelText(Object *self, BSTR *answer) {
  WCHAR left[20];
  return giveText(answer, left, wsprintfW(left, L"left %d", living - 4));
}
static HRESULT WINAPI hint(Object *self, BSTR *answer) { return giveText(answer, L"here", 4); }
static HRESULT WINAPI className(Object *self, BSTR *answer) { return giveText(answer, L"Page", 4); }
static HRESULT WINAPI rectangle(Object *self, RECT *answer) { return *answer = (RECT){10, 20, 310, 220}, S_OK; }

static HRESULT WINAPI selection(Object *self, Object **answer) { return *answer = make(LIST, 0, 0), S_OK; }
static HRESULT WINAPI wholeRange(Object *self, Object **answer) { return *answer = make(RANGE, 0, length), S_OK; }
static HRESULT WINAPI count(Object *self, int *answer) { return *answer = 1, S_OK; }
static HRESULT WINAPI element(Object *self, int index, Object **answer) {
  return *answer = make(RANGE, caret, caret + selected), S_OK;
}

static int *endOf(Object *range, int end) { return end ? &range->end : &range->start; }
static HRESULT WINAPI copy(Object *self, Object **answer) { return *answer = make(RANGE, self->start, self->end), S_OK; }
static HRESULT WINAPI compareEnds(Object *self, int end, Object *other, int otherEnd, int *answer) {
  return *answer = *endOf(self, end) - *endOf(other, otherEnd), S_OK;
}
static HRESULT WINAPI expand(Object *self, int unit) {
  if (unit == 4) while (self->start > 0 && text[self->start - 1] != '\r') self->start--;
  self->end = self->start + 1;
  return S_OK;
}
static HRESULT WINAPI rectangles(Object *self, SAFEARRAY **answer) {
  double place[] = {self->start, 40, 9, 16}, *data;
  *answer = SafeArrayCreateVector(VT_R8, 0, 4);
  SafeArrayAccessData(*answer, (void **)&data);
  memcpy(data, place, sizeof place);
  return SafeArrayUnaccessData(*answer);
}
static HRESULT WINAPI rangeText(Object *self, int longest, BSTR *answer) {
  int size = self->end - self->start;
  return giveText(answer, text + self->start, longest >= 0 && size > longest ? longest : size);
}
static HRESULT WINAPI moveEndBy(Object *self, int end, int unit, int steps, int *moved) {
  *endOf(self, end) += steps;
  return *moved = steps, S_OK;
}
static HRESULT WINAPI moveEndTo(Object *self, int end, Object *other, int otherEnd) {
  *endOf(self, end) = *endOf(other, otherEnd);
  if (self->start > self->end) *endOf(self, !end) = *endOf(self, end);
  return S_OK;
}

static HRESULT WINAPI query(void *self, REFIID which, void **answer) { return *answer = self, S_OK; }
static HRESULT WINAPI queryObject(Object *self, REFIID which, void **answer) {
  self->references++;
  return *answer = self, S_OK;
}
static ULONG WINAPI add(void *self) { return 2; }
static ULONG WINAPI keep(void *self) { return 1; }
static HRESULT WINAPI create(void *self, IUnknown *outer, REFIID which, void **answer) {
  return *answer = make(SYSTEM, 0, 0), S_OK;
}
static HRESULT WINAPI lock(void *self, BOOL isLocked) { return S_OK; }

HRESULT WINAPI DllGetClassObject(REFCLSID class, REFIID which, void **answer) {
  static void *factoryFunctions[] = {query, add, keep, create, lock};
  static void **factory = factoryFunctions;
  for (int kind = 0; kind < 7; kind++) {
    for (int place = 0; place < 50; place++) functionsOf[kind][place] = missing;
    functionsOf[kind][0] = queryObject;
    functionsOf[kind][1] = add;
    functionsOf[kind][2] = release;
  }
  functionsOf[SYSTEM][8] = focusedElement, functionsOf[SYSTEM][14] = walker;
  functionsOf[WALKER][7] = previous;
  functionsOf[LABEL][21] = textType, functionsOf[LABEL][23] = labelText;
  void **of = functionsOf[ELEMENT];
  of[16] = pattern, of[20] = processId, of[21] = controlType, of[23] = none, of[28] = yes, of[29] = none;
  of[30] = className, of[31] = hint, of[35] = no, of[43] = rectangle;
  of[44] = none;
  functionsOf[TEXT_PATTERN][5] = selection, functionsOf[TEXT_PATTERN][7] = wholeRange;
  functionsOf[LIST][3] = count, functionsOf[LIST][4] = element;
  of = functionsOf[RANGE];
  of[3] = copy, of[5] = compareEnds, of[6] = expand, of[10] = rectangles, of[12] = rangeText, of[14] = moveEndBy;
  of[15] = moveEndTo;
  return *answer = &factory, S_OK;
}
