#pragma once

extern "C" {
// The library's version. Null pointers are skipped.
void getQuorinVersion(int *major, int *minor, int *patch);
}
