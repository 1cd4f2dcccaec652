#pragma once

class UnpredictableInstruction;

// What 64-bit products do with UNPREDICTABLE instructions of AArch32 besides leaving them out: for the rows of their tables.
namespace products {

void accessAtPc(UnpredictableInstruction &);             // which isn't written back
void loadDualLiteral(UnpredictableInstruction &);        // as if its offset came before the access
void accessUnprivilegedAtPc(UnpredictableInstruction &); // with the program's own permissions
void useAlignedIndex(UnpredictableInstruction &);        // the PC, as literals are addressed
void updateLoadedBase(UnpredictableInstruction &);

}
