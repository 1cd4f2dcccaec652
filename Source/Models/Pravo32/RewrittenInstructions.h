#pragma once

class UnpredictableInstruction;

// What 32-bit products do with UNPREDICTABLE instructions besides leaving them out: for the rows of DecodeChoices.cpp.
namespace pravo32 {

// --- Dimor: a result for the PC is lost, and a base that is loaded too is moved afterwards.
void loadOfDimor(UnpredictableInstruction &);
void dualTransferOfDimor(UnpredictableInstruction &);
void loadExclusiveWithoutPc(UnpredictableInstruction &);
void longMultiplicationOfDimor(UnpredictableInstruction &);
void flagsOfPc(UnpredictableInstruction &); // MULS and MLAS
void fpTransferWithoutPc(UnpredictableInstruction &);
void fpPairTransferOfDimor(UnpredictableInstruction &);

// --- Delso and Dovra
void loadOfDelso(UnpredictableInstruction &);
void longMultiplicationOfDelso(UnpredictableInstruction &);
void moveToPc(UnpredictableInstruction &);      // MOVW and MOVT
void clearBetween(UnpredictableInstruction &);  // BFC and BFI of a field that ends before it begins
void subtractWithoutPc(UnpredictableInstruction &); // MLS
void saturateFurther(UnpredictableInstruction &);   // SSAT16 and USAT16
void storeExclusiveOfDelso(UnpredictableInstruction &);
void readWithoutPc(UnpredictableInstruction &); // of a coprocessor

// --- Dabro and the R profile
void resultToPc(UnpredictableInstruction &);
void loseResult(UnpredictableInstruction &); // but set the flags
void clearPc(UnpredictableInstruction &); // BFC
void saturatedToPc(UnpredictableInstruction &); // QADD and its like, if an operand is the PC, too
void saturateWithoutStack(UnpredictableInstruction &); // SSAT16 and USAT16
void upperHalfToPc(UnpredictableInstruction &);
void lowerHalfOnly(UnpredictableInstruction &);
void subtractFromNothing(UnpredictableInstruction &); // SMMLS
void loadWithoutWriteback(UnpredictableInstruction &);
void storeExclusiveOfDabro(UnpredictableInstruction &);
void storeExclusiveOfLidvo(UnpredictableInstruction &); // which loses the status
void moveNothingToFp(UnpredictableInstruction &);
void movePcToFp(UnpredictableInstruction &);
void transferWithoutWriteback(UnpredictableInstruction &); // VLDM and its like

// --- All
void transferAsFarAsPossible(UnpredictableInstruction &); // VLDM and VSTM of more registers than there are
void callPc(UnpredictableInstruction &); // BLX PC
void accessAtPc(UnpredictableInstruction &); // which isn't written back

}
