#pragma once

class CoreFeatures;
class UnknownBits;

// Adds to a core's control registers what its features bring: bits that software can write, and bits
// that are fixed because there is no choice.
void configureControlRegisters(CoreFeatures &features);

// Gives those of their bits a value that the architecture leaves UNKNOWN after a reset.
void markUnknownAtReset(UnknownBits &unknownBits, CoreFeatures &features);
