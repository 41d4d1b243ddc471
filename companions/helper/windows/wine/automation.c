/*
 * UI Automation for tests: Wine has none. It describes whatever field has the focus, and above it a page whose address
 * is the window's title, with only those functions that the helper calls, at their places in Windows' tables.
 *
 * x86_64-w64-mingw32-gcc -shared -s -Os -o automation.dll automation.c -loleaut32
 */
#include <windows.h>

#define ANSWERS(name, ...) static HRESULT name(Thing *it, __VA_ARGS__)

/* Every object is one of these, whatever its table makes of it. */
typedef struct Thing { void **table; HWND field; int from, to; } Thing;

static HRESULT unknown(void) { return E_NOTIMPL; }
static HRESULT same(Thing *it, REFIID id, Thing **out) { *out = it; return S_OK; }
static ULONG count(Thing *it) { return 1; }

static void *automation[60], *element[60], *page[60], *address[60], *walker[60], *text[60], *list[60], *range[60];

static HRESULT make(void **table, HWND field, int from, int to, Thing **out) {
  Thing *made = malloc(sizeof(Thing));
  *made = (Thing){table, field, from, to};
  *out = made;
  return S_OK;
}

ANSWERS(focused, Thing **out) {
  GUITHREADINFO about = {sizeof(about)};
  GetGUIThreadInfo(0, &about);
  return about.hwndFocus ? make(element, about.hwndFocus, 0, 0, out) : E_FAIL;
}
ANSWERS(theWalker, Thing **out) { return make(walker, it->field, 0, 0, out); }
ANSWERS(parent, Thing *child, Thing **out) {
  *out = NULL;
  return child->table == element ? make(page, child->field, 0, 0, out) : S_OK;
}

ANSWERS(id, SAFEARRAY **out) {
  int *numbers;
  *out = SafeArrayCreateVector(VT_I4, 0, 2);
  SafeArrayAccessData(*out, (void **)&numbers);
  numbers[0] = 42;
  numbers[1] = (int)(INT_PTR)it->field;
  return SafeArrayUnaccessData(*out);
}
static LONG style(Thing *it) { return GetWindowLongW(it->field, GWL_STYLE); }
ANSWERS(pattern, int wanted, REFIID as, Thing **out) { *out = NULL; return wanted == 10014 ? make(text, it->field, 0, 0, out) : S_OK; }
ANSWERS(kind, int *out) { *out = 50004; return S_OK; }
ANSWERS(isPassword, BOOL *out) { *out = (style(it) & ES_PASSWORD) != 0; return S_OK; }

ANSWERS(pagePattern, int wanted, REFIID as, Thing **out) { *out = NULL; return wanted == 10002 ? make(address, it->field, 0, 0, out) : S_OK; }
ANSWERS(pageKind, int *out) { *out = 50030; return S_OK; }
ANSWERS(title, BSTR *out) {
  WCHAR title[500];
  GetWindowTextW(GetAncestor(it->field, GA_ROOT), title, 500);
  *out = SysAllocString(title);
  return S_OK;
}

ANSWERS(selection, Thing **out) {
  DWORD from, to;
  SendMessageW(it->field, EM_GETSEL, (WPARAM)&from, (LPARAM)&to);
  return make(list, it->field, from, to, out);
}
ANSWERS(document, Thing **out) { return make(range, it->field, 0, SendMessageW(it->field, WM_GETTEXTLENGTH, 0, 0), out); }
ANSWERS(length, int *out) { *out = 1; return S_OK; }
ANSWERS(item, int index, Thing **out) { return make(range, it->field, it->from, it->to, out); }

ANSWERS(clone, Thing **out) { return make(range, it->field, it->from, it->to, out); }
ANSWERS(attribute, int wanted, VARIANT *out) {
  out->vt = VT_BOOL;
  out->boolVal = style(it) & ES_READONLY ? VARIANT_TRUE : VARIANT_FALSE;
  return S_OK;
}
ANSWERS(words, int most, BSTR *out) {
  int size = SendMessageW(it->field, WM_GETTEXTLENGTH, 0, 0) + 1;
  WCHAR *all = malloc(size * sizeof(WCHAR));
  SendMessageW(it->field, WM_GETTEXT, size, (LPARAM)all);
  *out = SysAllocStringLen(all + it->from, min(most, it->to - it->from));
  free(all);
  return S_OK;
}
ANSWERS(moveByUnit, int moved, int unit, int count, int *done) {
  int *end = moved ? &it->to : &it->from;
  int length = SendMessageW(it->field, WM_GETTEXTLENGTH, 0, 0);
  *done = max(-*end, min(count, length - *end));
  *end += *done;
  return S_OK;
}
ANSWERS(moveEndpoint, int moved, Thing *other, int to) {
  *(moved ? &it->to : &it->from) = to ? other->to : other->from;
  return S_OK;
}

ANSWERS(create, void *outer, REFIID wanted, Thing **out) { return make(automation, 0, 0, 0, out); }

__declspec(dllexport) HRESULT DllGetClassObject(REFCLSID class, REFIID wanted, void **out) {
  static void *factory[5] = {same, count, count, create, unknown};
  void **tables[] = {automation, element, page, address, walker, text, list, range};
  for (int table = 0; table < 8; table++) {
    for (int place = 0; place < 60; place++) tables[table][place] = unknown;
    tables[table][0] = same;
    tables[table][1] = tables[table][2] = count;
  }
  automation[8] = focused, automation[14] = theWalker;
  walker[3] = parent;
  element[4] = id, element[14] = pattern, element[21] = kind, element[35] = isPassword;
  page[14] = pagePattern, page[21] = pageKind;
  address[4] = title;
  text[5] = selection, text[7] = document;
  list[3] = length, list[4] = item;
  range[3] = clone, range[9] = attribute, range[12] = words, range[14] = moveByUnit, range[15] = moveEndpoint;
  return make(factory, 0, 0, 0, (Thing **)out);
}
