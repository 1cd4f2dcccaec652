#pragma once

class UnpredictableInstruction;

// Effects of UNPREDICTABLE AArch32 instructions on 64-bit products, for the tables of DecodeChoice rows.
namespace products {

void accessAtPc(UnpredictableInstruction &);             // accesses memory relative to the PC, without writing it back
void loadDualLiteral(UnpredictableInstruction &);        // adds the offset before the access, and doesn't write the base back
void accessUnprivilegedAtPc(UnpredictableInstruction &); // the same as an access with the program's usual permissions
void useAlignedIndex(UnpredictableInstruction &);        // uses the PC, aligned to 4 bytes, as the index
void updateLoadedBase(UnpredictableInstruction &);

}
