#include "Features/UnpredictableWarnings.h"

#include "Features/UnpredictablePolicy.h"
#include "Framework/ComponentTrace.h"
#include "Framework/TraceFields.h"

#include <algorithm>
#include <iterator>
#include <string>

namespace {

using kq::EnumName;
using kq::FieldKind;
using kq::TraceField;
using kq::fields::boolean;
using kq::fields::choice;
using kq::fields::number;
using enum UnpredictableWarning;

struct Row {
    UnpredictableWarning id;
    const char *name;        // without its prefix "ArchMsg.Warning."
    const char *description; // tools replace the fields' names in it by their values
    std::vector<TraceField> fields = {};
};

constexpr TraceField signedNumber(const char *name, const char *description)
{
    return {name, description, FieldKind::Signed, 4};
}

constexpr EnumName instructionFields[] = {
    {0, "UNUSED_FIELDID"}, {1, "RN"}, {2, "RM"}, {3, "RA"}, {4, "RS"}, {5, "RD"}, {6, "RDLO"}, {7, "RDHI"}, {8, "RT"}, {9, "RT2"}, {10, "MSB"},
    {11, "LSB"}, {12, "WIDTHM1"}, {13, "IMM12"}, {14, "W"}, {15, "P"}, {16, "MASK"}, {17, "SZ"},
};
constexpr EnumName translationRegisters[] = {
    {0, "TTBR0"}, {1, "TTBR1"}, {2, "VTTBR"}, {3, "TTBCR"}, {4, "VTCR"}, {16, "TTBR0_ELx"}, {17, "TTBR1_ELx"}, {18, "VTTBR_EL2"}, {19, "TCR_ELx"},
    {20, "VTCR_EL2"},
};
constexpr EnumName channelRegisters[] = {{0, "DTRRX"}, {1, "DTRTX"}, {2, "ITR"}};
constexpr EnumName channelErrors[] = {{0, "overflow"}, {1, "underflow"}};
constexpr EnumName cacheTypes[] = {{0, "Instruction"}, {1, "Data"}, {2, "Allocation Tag"}};

const Row rows[] = {
    {DecodeFixedBits, "decode_sbzsbo",
     "DISPLAY Reserved bits in the instruction are not canonical"},
    {DecodeInItBlock, "decode_initblock",
     "DISPLAY Instruction is unpredictable in an IT block"},
    {DecodeNotLastInItBlock, "decode_initblocknotlast",
     "DISPLAY Instruction is unpredictable in an IT block when not the last"},
    {DecodeConditionNotAlways, "decode_invalid_condition",
     "DISPLAY Instruction is unpredictable when the condition is not AL"},
    {DecodePcOperand, "decode_unpreduseofpc",
     "DISPLAY Instruction is unpredictable when %{FIELD} is PC",
     {choice("FIELD", 4, "Field name", instructionFields)}},
    {DecodeR13Operand, "decode_unpreduseofr13",
     "DISPLAY Instruction is unpredictable when %{FIELD} is R13",
     {choice("FIELD", 4, "Field name", instructionFields)}},
    {DecodeRegisterMismatch, "decode_registermismatch",
     "DISPLAY Instruction is unpredictable with %{FIELD1} and %{FIELD2} as different registers",
     {choice("FIELD1", 4, "Field name", instructionFields), choice("FIELD2", 4, "Field name", instructionFields)}},
    {DecodeRegisterOverlap, "decode_registermatch",
     "DISPLAY Instruction is unpredictable with %{FIELD1} and %{FIELD2} as the same register",
     {choice("FIELD1", 4, "Field name", instructionFields), choice("FIELD2", 4, "Field name", instructionFields)}},
    {DecodeInvalidValue, "decode_invalidvalue",
     "DISPLAY Instruction is unpredictable with the value in %{FIELD}",
     {choice("FIELD", 4, "Field name", instructionFields)}},
    {DecodeInvalidFields, "decode_invalidfieldcombination",
     "DISPLAY Instruction is unpredictable with the values in %{FIELD1} and %{FIELD2}",
     {choice("FIELD1", 4, "Field name", instructionFields), choice("FIELD2", 4, "Field name", instructionFields)}},
    {DecodeNoRegisters, "decode_zeroregistersinlist",
     "DISPLAY Instruction is unpredictable when no registers are to be transferred"},
    {DecodeBaseInList, "decode_writebackandbaseinlist",
     "DISPLAY Instruction is unpredictable with write back when the base register is in the transfer list"},
    {DecodeFractionBits, "decode_fracbitsnegative",
     "DISPLAY VCVT Instruction is unpredictable with a negative number of fraction bits"},
    {DecodeRegisterRange, "decode_registeroutofrange",
     "DISPLAY Floating-point instruction is unpredictable indexing beyond the end of the register bank"},
    {DecodeTooManyRegisters, "decode_transactiontoobig",
     "DISPLAY Attempt to perform a memory transaction of more than 128 bytes"},
    {DecodeContradictoryCps, "warning_decode_cps_inconsistent_fields",
     "DISPLAY The mode setting fields in the CPS instruction are inconsistent"},
    {DecodeZeroConstant, "warning_AdvSIMDExpandImmUnexpectedZero",
     "DISPLAY AdvSIMDExpandImm may treat this immediate value as UNPREDICTABLE"},
    {DecodeConditionalSmc, "warning_ConditionalSMC",
     "DISPLAY SMC instruction has UNPREDICTABLE effects when conditional and when combined with traps"},
    {DecodeInDebugState, "warning_unpredictable_in_debug_state",
     "DISPLAY Instruction is UNPREDICTABLE when executed in debug state"},
    {DecodeOther, "decode_unpred_other",
     "DISPLAY Instruction is unpredictable"},
    {BranchFromKestrix, "warning_bx_from_kestrix",
     "DISPLAY BX from Kestrix to QOR at %{ADDR}",
     {number("ADDR", 4, "Destination address")}},
    {DecodeFieldMismatch, "decode_fieldmismatch",
     "DISPLAY Instruction is unpredictable with different fields %{FIELD1} and %{FIELD2}",
     {choice("FIELD1", 4, "Field name", instructionFields), choice("FIELD2", 4, "Field name", instructionFields)}},
    {DecodeWrongState, "warning_decode_invalid_state",
     "DISPLAY Instruction is unpredictable in current exception-level/security state"},
    {DecodeUnallocatedHint, "decode_mem_hint_unallocated",
     "DISPLAY There is no memory hint allocated to this bit pattern"},
    {DecodeR13InList, "decode_unpreduseofr13inreglist",
     "DISPLAY Instruction is unpredictable with R13 in register-list"},
    {DecodeHighRegister, "decode_useofd16orhigher",
     "DISPLAY Attempt to use register D16 or higher where it is not allowed"},
    {InstructionWrapsAround, "warning_kesto_instruction_wraps_around_memory",
     "DISPLAY Kesto instruction wraps around memory"},
    {PcFromUnalignedAddress, "warning_load_pc_from_unaligned",
     "DISPLAY PC loaded from an unaligned location"},
    {ReservedItState, "reserved_it_state",
     "DISPLAY Execution with reserved IT state %{ITSTATE}",
     {number("ITSTATE", 4, "reserved IT state")}},
    {TagCheckOfSpeculativeLoad, "unpred_async_tag_check_fail_on_sve_speculative_load_do_update_ffr",
     "Unpredictable set to FALSE of the FFR element associated to SVE speculative load with an async tag check fail"},
    {UndefinedWithoutCondition, "unpredictable_ccfail_undef",
     "DISPLAY An instruction %{OPCODE} at VA=%{VADDR} failed its condition codes check\n    but would otherwise have caused a non-data-dependent trap or undefined exception.\n    Behaviour is implementation-defined choice of exception or nop.",
     {number("VADDR", 4, "Virtual address of the instruction being executed"), number("OPCODE", 4, "opcode of the instruction")}},
    {DecodeContinuation, "unpredictable_ici_bits",
     "DISPLAY ICI bits do not apply or are architecturally unpredictable for instruction"},
    {DecodeUnalignedPc, "warning_unpredictable_unaligned_pc_as_base_register",
     "DISPLAY The PC value must be word-aligned, otherwise the behavior of the instruction is UNPREDICTABLE"},
    {UserRegistersInUserMode, "warning_load_multiple_user_registers_from_user_mode",
     "DISPLAY An LDM(user registers) instruction executed from user mode"},
    {ProfilingBarrierInDebugState, "warning_psb_is_unpredictable_in_debug_state_without_spe",
     "DISPLAY Instruction is CONSTRAINED UNPREDICTABLE when executed in debug state if SPE is not implemented"},

    {AccessWrapsAround, "warning_access_wraps_around_memory",
     "DISPLAY Access wraps around memory in %{WIDTH:d}bit mode",
     {number("WIDTH", 1, "Address width")}},
    {ExclusiveToNonNormal, "warning_exclusive_to_non_normal",
     "DISPLAY Exclusive Access to Non-Normal Memory %{ADDR}",
     {number("ADDR", 8, "Address")}},
    {ExclusiveToNonWriteback, "warning_exclusive_to_non_writeback",
     "DISPLAY Exclusive Access to Non-Writeback-Cacheable Memory %{ADDR}",
     {number("ADDR", 8, "Address")}},
    {UnalignedToDevice, "warning_unaligned_to_device",
     "DISPLAY Unaligned Access to Device Memory %{ADDR}",
     {number("ADDR", 8, "Address")}},
    {UnalignedToStronglyOrdered, "warning_unaligned_to_strongly_ordered",
     "DISPLAY Unaligned Access to Strongly Ordered Memory %{ADDR}",
     {number("ADDR", 8, "Address")}},
    {ExecuteFromDevice, "warning_execute_from_device_memory",
     "DISPLAY An attempt was made to execute from Device memory"},
    {ContiguousBitError, "warning_contiguous_bit_error",
     "DISPLAY TLB entry at %{ENTRY_ADDR} was not contiguous with entry at %{CONTIG_ADDR}\nContents are %{ENTRY_DATA} but expected %{CONTIG_DATA}",
     {number("ENTRY_ADDR", 8, "address of conflicting TLB entry"), number("ENTRY_DATA", 8, "contents of conflicting TLB entry"),
      number("CONTIG_ADDR", 8, "address of the TLB first read, with which this entry is expected to be contiguous"),
      number("CONTIG_DATA", 8, "expected contents based on the entry at CONTIG_ADDR")}},
    {ContiguousBitCheckAbort, "warning_contiguous_bit_check_abort",
     "DISPLAY An abort occurred whilst attempting to check TLB entry is contiguous at %{ENTRY_ADDR}",
     {number("ENTRY_ADDR", 8, "address of conflicting TLB entry")}},
    {CacheLevelOutOfRange, "warning_csselr_level_out_of_range",
     "DISPLAY CSSELR.Level out of range, written value %{LEVEL} with only %{IMPLEMENTED:d} levels implemented",
     {number("LEVEL", 1, "written value of CSSELR.Level"), number("IMPLEMENTED", 1, "number of cache levels implemented"),
      choice("TYPE", 1, "The type of cache selected by CSSELR.InD and TnD", cacheTypes)}},
    {CacheLevelUnimplemented, "warning_ccsidr_unimplemented_level",
     "DISPLAY CCSIDR read while CSSELR %{CSSELR:x} points to an unimplemented cache level",
     {number("CSSELR", 1, "current effective value of CSSELR")}},
    {DefaultCacheableMmuOn, "warning_default_cacheable_mmu_on",
     "DISPLAY Default cacheable is enabled (HCR.DC = 1) while MMU is enabled"},
    {DefaultCacheableMmuOff, "warning_default_cacheable_vmmu_off",
     "DISPLAY Default cacheable is enabled (HCR.DC = 1) while HCR.VM = 0"},
    {InvalidGranule, "warning_invalid_tcr_granule",
     "DISPLAY TCR.TG%{TG_ID:(0|1)} bits have been set to a granule size %{REQUEST:d}K not implemented - using %{SUBSTITUTE:d}K",
     {signedNumber("REQUEST", "page size requested (or 0 for reserved)"), boolean("TG_ID", "bits TG0 or TG1"),
      signedNumber("SUBSTITUTE", "best guess available page size")}},
    {TaggedMemoryNotSupported, "warning_mte_in_mem_attr_not_supported",
     "DISPLAY Memory attribute %{ATTR} has Tagged memory type but Qorv8.5-MTE is not implemented",
     {number("ATTR", 4, "Memory attribute")}},
    {ReservedMemoryAttribute, "warning_unpredictable_mair_encoding",
     "DISPLAY Memory attribute %{ATTR} has invalid MAIR encoding; this may lead to unpredictable results",
     {number("ATTR", 4, "Memory attribute")}},
    {ReservedMemoryType, "warning_unpredictable_vmsa_memattrib",
     "DISPLAY Unpredictable vmsa memory attribute with texcb value programmed to %{TEXCB} when tex remap is %{TEX_REMAP}",
     {number("TEXCB", 4, "texcb value"), boolean("TEX_REMAP", "use tex remap")}},
    {TableBaseBitsNotZero, "warning_ttbr_sbz_bits_are_not_zero",
     "DISPLAY %{TTBR}[%{MSB:d}:0] should be zero, but are not",
     {choice("TTBR", 1, "which TTBR register", translationRegisters), number("MSB", 1, "x-1")}},
    {InputSizeOutOfRange, "warning_unpredictable_tsize_out_of_range",
     "DISPLAY %{TCR}.T%{TTBR:d}SZ (%{TSIZE:d} bits) is out of range.  Must be between 25 and %{TSIZE_MAX:d}.",
     {choice("TCR", 1, "Which TCR", translationRegisters), number("TTBR", 1, "Which TTBR region"), signedNumber("TSIZE", "Value of TSize"),
      signedNumber("TSIZE_MAX", "The maximum allowed value")}},
    {StartLevelMismatch, "warning_unpredictable_vtcr_t0sz_sl0",
     "DISPLAY The combination of VTCR.T0SZ=%{T0SZ:d} and VTCR.SL0=%{SL0:d} is unpredictable",
     {signedNumber("T0SZ", "VTCR.T0SZ, required input address range"),
      signedNumber("SL0", "VTCR.SL0, starting level for stage 2 translation table walks")}},
    {BackgroundPermissions, "warning_access_permission_for background region",
     "DISPLAY Access permission for background region",
     {boolean("isStage1", "isStage1"), number("perm", 1, "permissions")}},
    {AtomicToUnsupported, "warning_atomic_to_unsupported_memory",
     "DISPLAY Atomic Access to Unsupported Memory %{ADDR}",
     {number("ADDR", 8, "Address")}},
    {UpdateOfUnsupported, "warning_hardware_update_to_unsupported_memory",
     "DISPLAY hardware Update to Unsupported Memory %{ADDR}",
     {number("ADDR", 8, "Address")}},
    {TaggedMemoryNotShared, "warning_implementation_defined_taggednonsharedmemorytype",
     "DISPLAY Memory attribute has Tagged, non shared memory type; it is IMPLEMENTATION DEFINED whether the memory location is treated as Tagged or non-Tagged\n"},
    {UncachedShareability, "warning_shareability",
     "DISPLAY Unpredictable: combination of the 1st and 2nd stages of translation is Normal Inner Non-Cacheable, Outer Non-Cacheable"},
    {UnalignedAtomicToDevice, "warning_unaligned_atomic_to_peripheral_device",
     "DISPLAY Unaligned Atomic access to Peripheral Device %{ADDR}",
     {number("ADDR", 8, "Address")}},

    {IllegalMode, "warning_illegal_cpsr_mode",
     "DISPLAY Writing an illegal or unimplement mode (%{NEW_MODE:h}) to CPSR was unpredictable",
     {number("NEW_MODE", 4, "New value of CPSR.M")}},
    {IllegalReturnStateMode, "warning_illegal_srs_mode",
     "DISPLAY Illegal or UNPREDICTABLE mode (%{MODE:h}) used for SRS instruction",
     {number("MODE", 4, "mode for Banked SP")}},
    {NonSecureWhileTrappingGeneral, "warning_change_to_ns_when_tge_set",
     "DISPLAY Attempting to change NS to 1 when HCR.TGE = 1"},
    {EventCounterOutOfRange, "Unpredictably Indexed PM Event Register",
     "DISPLAY Event %{IsDirect:(Selector value|Register)} %{SEL} is >= %{N}",
     {number("SEL", 4, "Selector"), number("IsDirect", 1, "Direct Access rather than indirect"), number("N", 4, "Number of Accessible Registers")}},

    {CrossesPages, "warning_access_crosses_page_boundary",
     "DISPLAY Access crosses page boundary"},
    {CrossesPagesWithFault, "warning_access_crosses_page_boundary_has_fault",
     "DISPLAY Access that crosses page boundary has fault(s)"},
    {CrossesPagesWithFaults, "warning_access_crosses_page_boundary_has_fault_on_both_pages",
     "DISPLAY Access that crosses page boundary has fault(s)"},
    {CrossesMemoryTypes, "warning_access_crosses_page_boundary_spanning_different_memory",
     "DISPLAY Access at address %{ADDR} crosses page from MEM_TYPE %{MEMTYPE_PAGE1} to %{MEMTYPE_PAGE2}",
     {number("ADDR", 8, "address of access crossing page"), signedNumber("MEMTYPE_PAGE1", "First Page's memory type (0-Normal, 1-Non-Normal)"),
      signedNumber("MEMTYPE_PAGE2", "Second Page's memory type (0-Normal, 1-Non-Normal)")}},

    {WatchpointMaskReserved, "warning_wcr_mask_reserved",
     "DISPLAY DBGWCR_ELn.MASK is set to a reserved value"},
    {WatchpointMaskAndBytes, "warning_wcr_mask_and_bas",
     "DISPLAY DBGWCR_EL1.MASK is non-zero and BAS is not 0xff"},
    {WatchpointBytesApart, "warning_wcr_non_configuous_bas",
     "DISPLAY DBGWCR_EL1.BAS has non-contiguous set of ones"},
    {WatchpointMaskedAddress, "warning_wvr_masked_bit_not_zero",
     "DISPLAY DBGWVRn_EL1.VA contains a bit masked by DBGWCRn_EL1.MASK that is not zero"},
    {WatchpointHalfDoubleword, "warning_deprecated_wvr_bit_2_set",
     "DISPLAY DBGWVR%{N:d}_EL1=%{WVR:h} has bit 2 set, deprecated in QORv8",
     {number("N", 4, "index"), number("WVR", 8, "DBGWVR")}},
    {ReservedPointState, "warning_reserved_breakpoint_state_match",
     "DISPLAY %{IS_BREAKPOINT:(Watchpoint|Breakpoint)} programmed with a reserved combination of HMC, SSC and %{IS_BREAKPOINT:(PAC|PMC)}",
     {number("IS_BREAKPOINT", 4, "Is a breakpoint, not a watchpoint")}},
    {BreakpointWithinInstruction, "unpredictable_a32_breakpoint",
     "DISPLAY Unpredictable breakpoint on a A32 instruction at %{ADDR1} Offset %{OFFSET} BAS %{BAS} for a %{IS_ADDRESS_MISMATCH_BREAKPOINT:(Mismatch|Match)} Breakpoint number %{N:d} Breakpoint address %{ADDR2}",
     {number("ADDR1", 4, "Address"), number("OFFSET", 4, "Always has a value of zero."), number("BAS", 4, "BAS field"),
      boolean("IS_ADDRESS_MISMATCH_BREAKPOINT", "Is a Mismatch breakpoint, not a Match breakpoint"), number("N", 4, "Breakpoint number"),
      number("ADDR2", 8, " Breakpoint address")}},
    {StepWhileEnabled, "warning_software_step_set_while_enabled",
     "DISPLAY MDSCR_EL1.SS set to 1 while software step debug exceptions are enabled"},
    {ReentrantVectorCatch, "reentrant_vector_catch",
     "DISPLAY Vector catch debug event on Prefetch or Data abort vector %{ADDR}",
     {number("ADDR", 8, "vector address")}},
    {ChannelFlowIgnored, "warning_debug_flow_control_bits_not_obeyed",
     "DISPLAY Flow control bits for %{REGISTER} were not obeyed, causing %{ERROR}",
     {choice("REGISTER", 1, "register under consideration", channelRegisters), choice("ERROR", 1, "type of error resulting", channelErrors)}},
    {MemoryReadUnaligned, "warning_unaligned_address_dbgdtrtx_read",
     "DISPLAY Unaligned address %{ADDR} in X0/R0 when DBGDTRTX read in memory access mode",
     {number("ADDR", 8, "Address")}},
    {MemoryWriteUnaligned, "warning_unaligned_address_dbgdtrrx_write",
     "DISPLAY Unaligned address %{ADDR} in X0/R0 when DBGDTRRX written in memory access mode",
     {number("ADDR", 8, "Address")}},
    {RestartUnaligned, "warning_unpredictable_dbg_exit_unaligned_dlr",
     "DISPLAY Debug exit to AArch32 with DLR[0] set to 1. PC[0] can be set to 0 or to DLR[0]"},
    {RestartUnknown, "unknown_DLR_DSPSR", "Exiting debug state with unknown DLR or DSPSR."},
    {ReturnUnknown, "unknown_ELR_SPSR", "Returning from debug exception with unknown ELR or SPSR."},
    {MaintenanceMatchesWatchpoint, "dcimvac_matches_watchpoint",
     "DISPLAY Watchpoints matching an AArch32 DCIMVA are implementation defined"},
    {DebugAccessDuringReset, "warning_debug_register_access_during_reset",
     "DISPLAY Unpredictable %{IS_WRITE:(read|write)} access to debug register offset %{OFFSET} during reset",
     {number("IS_WRITE", 1, "Write Not Read"), number("OFFSET", 4, "Register Offset")}},
    {ReturnBeforeStep, "warning_eret_while_software_step_active_pending",
     "Missing ISB between setting MDSCR_EL1.SS and ERET"},
    {ExceptionCatch, "warning_unpredictable_exception_catch",
     "DISPLAY Generation of an exception catch event is unpredictable"},
    {BreakpointAtCaughtVector, "warning_unpredictable_prioritization_breakpoint_match_vector_catch",
     "DISPLAY Two events with the same priority occurred at the same instruction:\nAddress Matching Vector Catch debug event, and Breakpoint debug event.\nIt is constrained unpredictable which is taken."},
    {BreakpointWithinT32, "unpredictable_t32_breakpoint",
     "DISPLAY Unpredictable breakpoint on a T32 instruction at %{ADDR1} Offset %{OFFSET} BAS %{BAS} for a %{IS_ADDRESS_MISMATCH_BREAKPOINT:(Mismatch|Match)} Breakpoint number %{N:d} Breakpoint address %{ADDR2}",
     {number("ADDR1", 4, "Address"),
      number("OFFSET", 4, "Indicates which halfword of a 32-bit Kesto instruction the breakpoint is set on. 0 for the first halfword or if the instruction is 16 bits wide, or 1 for the second halfword."),
      number("BAS", 4, "BAS field"), boolean("IS_ADDRESS_MISMATCH_BREAKPOINT", "Is a Mismatch breakpoint, not a Match breakpoint"),
      number("N", 4, "Breakpoint number"), number("ADDR2", 8, " Breakpoint address")}},
    {VectorCatchWithinT32, "unpredictable_t32_vector_catch",
     "DISPLAY Unpredictable Vector catch exception on a T32 instruction at %{ADDR} Offset %{OFFSET}",
     {number("ADDR", 4, "Address"),
      number("OFFSET", 4, "Indicates which halfword of a 32-bit Kesto instruction the vector catch exception is set on. 0 for the first halfword or if the instruction is 16 bits wide, or 1 for the second halfword.")}},
    {WatchpointAddress, "unpredictable_watchpoint_far",
     "DISPLAY The value for FAR/EDWAR for hitting this watchpoint may be anywhere in the range %{LOWER_BOUND} to %{UPPER_BOUND}",
     {number("LOWER_BOUND", 8, "the lowest address accessed by the instruction that triggered the watchpoint"),
      number("UPPER_BOUND", 8, "the highest watchpointed address accessed by that instruction")}},

    {CoprocessorControlMismatch, "warning_cp10_cp11_mismatch",
     "DISPLAY Unpredictable configuration of CP10 and CP11 controls at EL%{EL:d}",
     {number("EL", 4, "EL owning the control")}},
    {CoprocessorControlReserved, "warning_cp10_cp11_reserved_value",
     "DISPLAY Unpredictable configuration of CPACR CP10 (%{CP10}) or CP11 (%{CP11})",
     {number("CP10", 4, "CP10 access"), number("CP11", 4, "CP11 access")}},
    {BankedRegisterAccess, "unpredictable_banked_register_access",
     "DISPLAY Access to banked register (R=%{R:d} SYSm=%{SYSM:2x}) is unpredictable",
     {number("R", 1, "R bit"), number("SYSM", 1, "SYSm")}},
    {GuestsWithoutCounters, "warning_unpredictable_pmu_counter_access",
     "DISPLAY Access to PMU counters from non-secure EL0 or EL1 is UNPREDICTABLE with MDCR_EL2.HPMN set to 0"},
    {BranchUnaligned, "branch_to_unaligned_address",
     "DISPLAY Branch to unaligned_address %{ADDR}",
     {number("ADDR", 8, "Unaligned branch address")}},
    {ReturnStateInconsistent, "warning_unpredictable_exception_return_inconsistent_state",
     "DISPLAY state on exception return is unpredictable"},
    {ReturnInstruction, "warning_unpredictable_exception_return_instruction",
     "DISPLAY exception return instruction is unpredictable"},
    {UnsupportedRegisterAccess, "warning_unsupported_access_to_memory_mapped_register",
     "DISPLAY Access to memory mapped register is unsupported"},
    {UserRuvuAccess, "warning_user_ruvu_access",
     "DISPLAY User %{WRITE:(write|read)} access to RUVU is unpredictable",
     {number("WRITE", 1, "access is write")}},
    {VirtualizationFromSecure, "warning_virt_ext_secure_privileged_access",
     "DISPLAY Access to Virtualization Extensions from a non-Monitor Secure Privileged mode"},

    {DebugRegisterRead, "warning_implementation_defined_read_debug_register_in_SCS",
     "Read Access to Debug registers from the processor is IMPLEMENTATION DEFINED",
     {number("PPB_OFFSET", 4, "debug register offset")}},
    {DebugRegisterWrite, "warning_implementation_defined_write_debug_register_in_SCS",
     "Write Access to Debug registers from the processor is IMPLEMENTATION DEFINED",
     {number("PPB_OFFSET", 4, "debug register offset"), number("DATA", 4, "data attempted to be written")}},
    {UnknownRegion, "warning_unknown_sau_rnr",
     "DISPLAY SAU_RNR was set to an unsupported value"},
    {ResetControlKey, "warning_unpredictable_AIRCR_incorrect_VKEY",
     "DISPLAY The value 0x05FA must be written to AIRCR.VKEY, otherwise the register write is UNPREDICTABLE"},
    {ResetControlPriorities, "warning_unpredictable_AIRCR_PRIP_and_BFHFNMINP",
     "DISPLAY The effect of setting both AIRCR.BFHFNMINP and AIRCR.PRIP to 1 is UNPREDICTABLE"},
    {ClearActiveWhileRunning, "warning_unpredictable_AIRCR_VECTCLRACTIVE_when_not_in_debug",
     "DISPLAY The effect of writing a 1 to AIRCR.VECTCLRACTIVE if the processor is not halted in Debug state is UNPREDICTABLE"},
    {ResetAndSystemReset, "warning_unpredictable_AIRCR_VECTRESET_and_SYSRESETREQ",
     "DISPLAY When the processor is halted in Debug state, if a write to the register writes a 1 to both VECTRESET and SYSRESETREQ, the behavior is UNPREDICTABLE"},
    {ResetWhileRunning, "warning_unpredictable_AIRCR_VECTRESET_when_not_in_debug",
     "DISPLAY The effect of writing a 1 to AIRCR.VECTRESET if the processor is not halted in Debug state is UNPREDICTABLE"},
    {MonitorStepAbovePriority, "warning_unpredictable_change_to_DEMCR_MON_STEP_at_insufficient_priority",
     "DISPLAY The effect of changing DEMCR.MON_STEP at an execution priority that is lower than\nthe priority of the DebugMonitor exception is CONSTRAINED UNPREDICTABLE."},
    {PriorityOfActive, "warning_unpredictable_change_to_priority_of_active_exception",
     "DISPLAY Changing the priority of an active exception is UNPREDICTABLE"},
    {ReturnCodeReserved, "warning_unpredictable_EXE_RETURN_Reserved_Bit",
     "EXC_RETURN[23:7] are reserved with the special condition that all bits should be written as one. Values other than all 1s are UNPREDICTABLE.",
     {number("EXC_RETURN", 4, "Special PC value"), number("SBO_MASK", 4, "Which bits Should Be One to not UNPRED")}},
    {FrameUnaligned, "warning_unpredictable_unaligned_pop_stack",
     "DISPLAY CONSTRAINED UNPREDICTABLE unaligned stack frame %{FRAME_ADDR:x} in exception-return",
     {number("FRAME_ADDR", 4, "unaligned stack frame address")}},
    {HaltingControlChange, "warning_unpredictable_write_DHCSR",
     "DISPLAY UNPREDICTABLE set of bit-changes in DHCSR",
     {number("OLD", 4, "previous value"), number("NEW", 4, "data attempted to be written")}},
    {PendingAndClear, "warning_unpredictable_write_ICSR",
     "DISPLAY UNPREDICTABLE combination of PEND and CLEAR bits in write to ICSR",
     {number("EXC", 4, "exception number")}},
    {PendingAbovePriority, "warning_unpredictable_write_SHCSR",
     "DISPLAY UNPREDICTABLE setting a pending bit to 1 for an exception with priority >= execution priority"},
    {SequentialSecurityChange, "warning_implementation_defined_sequential_security_transitions_supported",
     "The behavior of sequential instruction fetches that cross from non-secure to secure memory and contain an SG instruction is CONSTRAINED UNPREDICTABLE"},
    {OptionalStackLimit, "warning_implementation_defined_stack_limit_check_supported",
     "It is IMPLEMENTATION DEFINED whether stack pointer limit checking is performed for this instruction",
     {number("ADDRESS", 4, "Address of instruction"), number("OPCODE", 4, "instruction opcode")}},
    {LazyStateOnDerivedException, "warning_unpredictable_clear_lspact",
     "DISPLAY UNPREDICTABLE state on context switch",
     {number("DRVEXC_TAKEN", 1, "Derived exception taken, not pended"), number("REACHED_LAST_STORE", 1, "Only the last faulted")}},
    {StackSelection, "warning_unpredictable_stack_selection",
     "DISPLAY UNPREDICTABLE state on context switch"},
};

class WarningSource : public kq::EventSourceBase {
public:
    WarningSource(const Row &row, const std::function<void()> &requestCodeCacheFlush)
        : EventSourceBase(std::string("ArchMsg.Warning.") + row.name, row.description, row.fields)
        , requestCodeCacheFlush(requestCodeCacheFlush)
    {
    }

protected:
    void subscriptionsChanged() override { requestCodeCacheFlush(); }

private:
    const std::function<void()> requestCodeCacheFlush;
};

// The warning for each kind of case that decoders report. All other kinds are reported as "unpredictable" without a reason.
constexpr struct DecodeCase {
    std::uint32_t kind;
    UnpredictableWarning warning;
} decodeCases[] = {
    {0, DecodeFixedBits}, {1, DecodeInItBlock}, {2, DecodeNotLastInItBlock}, {3, DecodeConditionNotAlways},
    {5, DecodePcOperand}, {6, DecodePcOperand}, {7, DecodePcOperand}, {8, DecodeR13Operand}, {9, DecodeRegisterMismatch},
    {10, DecodeRegisterOverlap}, {11, DecodeFieldMismatch}, {12, DecodeInvalidValue}, {13, DecodeInvalidFields}, {16, DecodeNoRegisters},
    {18, DecodeR13InList}, {21, DecodeBaseInList},
    {23, DecodeFractionBits}, {24, DecodeRegisterRange}, {25, DecodeWrongState}, {26, DecodeTooManyRegisters},
    {27, DecodeHighRegister}, {28, DecodeUnallocatedHint}, {29, DecodeContradictoryCps}, {30, DecodeZeroConstant}, {31, DecodeConditionalSmc},
    {33, DecodeInDebugState}, {36, DecodeUnalignedPc}, {37, DecodeContinuation},
};

}

void UnpredictableWarnings::publish(kq::ComponentTrace &registry, const std::function<void()> &requestCodeCacheFlush)
{
    for (const Row &row : rows) {
        auto *const source = new WarningSource(row, requestCodeCacheFlush);
        registry.addOwnedTraceSource(source);
        sources[static_cast<std::size_t>(row.id)] = source;
    }
}

UnpredictableWarning UnpredictableWarnings::warningOf(const DecodeCaseReport &report)
{
    const auto found = std::ranges::find(decodeCases, report.kind, &DecodeCase::kind);
    return found == std::end(decodeCases) ? DecodeOther : found->warning;
}

const UnpredictableWarnings::DecodeCases *UnpredictableWarnings::keep(std::span<const DecodeCaseReport> cases)
{
    if (std::ranges::none_of(cases, [this](const DecodeCaseReport &report) { return isWatched(warningOf(report)); }))
        return nullptr;
    const auto found = std::ranges::find_if(kept, [&](const DecodeCases &other) { return std::ranges::equal(other, cases); });
    return found != kept.end() ? &*found : &kept.emplace_back(cases.begin(), cases.end());
}

void UnpredictableWarnings::note(const DecodeCases &cases) const
{
    for (const DecodeCaseReport &report : cases) {
        const auto &[kind, value1, value2, unused] = report;
        const UnpredictableWarning warning = warningOf(report);
        if (warning == DecodeR13Operand && !includesVersion7)
            continue;
        if (warning == DecodeRegisterMismatch || warning == DecodeRegisterOverlap || warning == DecodeFieldMismatch || warning == DecodeInvalidFields)
            note(warning, value1, value2);
        else if (warning == DecodePcOperand || warning == DecodeR13Operand || warning == DecodeInvalidValue)
            note(warning, value1);
        else
            note(warning);
    }
}
