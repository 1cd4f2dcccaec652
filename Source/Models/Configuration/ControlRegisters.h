#pragma once

class CoreFeatures;

// Adds to a core's control registers what its features bring: bits that software can write, and bits
// that are fixed because there is no choice.
void configureControlRegisters(CoreFeatures &features);
