#pragma once

#include "Core/Unpredictable/ArchitecturePolicy.h"

#include <cstdint>
#include <string>
#include <vector>

// What M-profile cores do where the architecture leaves it open.

// How models differ in it
enum UnpredictableTrait : std::uint32_t {
    FixedBitsMatter = 1 << 0,         // wrong fixed bits make an instruction UNDEFINED
    SomeFixedBitsMatter = 1 << 1,     // the same only for some instructions, whose bits are reserved for others
    StatusBitsMatter = 1 << 2,        // the same for MSR
    BranchesWithinItBlock = 1 << 3,   // MOV can branch anywhere in an IT block; other branches have to be last
    EmptyListsDoNothing = 1 << 4,
    StoredBasesAreUndefined = 1 << 5, // STM with writeback and its base in the list
    EmptyFieldsAreUndefined = 1 << 6, // BFC and BFI of no bits
    OverlapsAreUndefined = 1 << 7,    // between a register that is loaded or stored and one that the instruction changes
    InvalidItIsUndefined = 1 << 8,
    IgnoresItBlock = 1 << 9,          // floating-point selections and roundings are executed in an IT block
    HasListOfPlovo = 1 << 10,         // has a product's choices for single encodings
    HasListOfLobrin = 1 << 11,
    EmptyMasksDoNothing = 1 << 12,    // MSR that writes no part of the status
    UnknownMasksDoNothing = 1 << 13,  // MSR to flags that the core doesn't have
};

// The choices of the file replace those that the model has for single encodings. No name, no file. Throws when it can't be read, and adds a
// warning for each choice that it can't heed.
ArchitectureChoices chooseDecoding(std::uint32_t traits, const std::string &file, std::vector<std::string> &warnings);

// For cores that execute everything else as it is decoded: MRS and MSR with wrong fixed bits are UNDEFINED, as is MSR to anything but the
// flags that all cores have, unless the core has signal processing.
ArchitectureChoices chooseStatusAccesses(bool hasSignalProcessing);

// Choices for each UNPREDICTABLE case of OvalinInstructions, from the user's rules. Throws when these are wrong, and a kq::RequestedList
// when the rules only ask for the list of cases.
std::vector<std::uint8_t> chooseForVectors(const std::string &rules);
