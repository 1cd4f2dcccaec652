#pragma once

extern "C" {
// The library's version. Null pointers are skipped.
void getQuorinVersion(int *major, int *minor, int *patch);
}

// "11.16.26"
extern const char *const quorinVersion;
