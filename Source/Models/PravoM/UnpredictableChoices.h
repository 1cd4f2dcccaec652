#pragma once

#include "Core/Unpredictable/ArchitecturePolicy.h"

#include <cstdint>
#include <string>
#include <vector>

// What M-profile cores do where the architecture leaves it open.

// How models differ in it
enum UnpredictableTrait : std::uint32_t {
    FixedBitsMatter = 1 << 0,         // wrong ones make an instruction UNDEFINED
    SomeFixedBitsMatter = 1 << 1,     // those that are reserved for other instructions
    StatusBitsMatter = 1 << 2,        // those of MSR
    BranchesWithinItBlock = 1 << 3,   // by MOV, where others must be its last instruction
    EmptyListsDoNothing = 1 << 4,
    StoredBasesAreUndefined = 1 << 5, // STM with writeback and its base in the list
    EmptyFieldsAreUndefined = 1 << 6, // BFC and BFI of no bits
    OverlapsAreUndefined = 1 << 7,    // of a register that is accessed, and one that the instruction changes
    InvalidItIsUndefined = 1 << 8,
    IgnoresItBlock = 1 << 9,          // by selections and roundings of floating point
    HasListOfPlovo = 1 << 10,         // choices for single encodings
    HasListOfLobrin = 1 << 11,
    EmptyMasksDoNothing = 1 << 12,    // of MSR to the status
    UnknownMasksDoNothing = 1 << 13,  // those of flags that the core doesn't have
};

// The file holds choices that come in place of the model's list; its name can be empty. Throws when it can't be read.
ArchitectureChoices chooseDecoding(std::uint32_t traits, const std::string &file);

// For each UNPREDICTABLE case of OvalinInstructions, by rules that the user gives. Throws when they are wrong, and a
// kq::RequestedList when asked for the cases.
std::vector<std::uint8_t> chooseForVectors(const std::string &rules);
