/*
 * Defines the trace events through which a cache reports hits, misses, line changes, evictions,
 * maintenance and attribute conflicts. Tables of fields and value names come first, and the
 * constructor binds each event source to its name, description and fields. It also gives the
 * sources about single accesses and lines a byte each in linesWatched, which areLinesWatched()
 * tests all at once. After construction, publish() hands the sources to a registry. nameOf() reads
 * the same operation table that the trace fields use, so both spell an operation alike.
 */
#include "Cache/CacheTraceSources.h"

#include "Bus/BusSlaveTraces.h"
#include "Framework/ComponentTrace.h"
#include "Framework/TraceFields.h"

#include <span>
#include <string>
#include <vector>

namespace cache {

namespace {

using kq::EnumName;
using kq::FieldKind;
using kq::TraceField;
using kq::fields::boolean;
using kq::fields::choice;
using kq::fields::number;

// Numbers as the PAS fields carry them: 1 is non-secure and 2 is root. The display texts further
// down decode bits 63:62 of a tag in another order, so a number can't be taken from one to the
// other.
constexpr EnumName spaces[] = {{0, "secure"}, {1, "non_secure"}, {2, "root"}, {3, "realm"}};
constexpr EnumName sharing[] = {{0, "NON_SHARED"}, {1, "SHARED"}};
constexpr EnumName preloading[] = {{0, "NOT_PRELOAD"}, {1, "PRELOAD"}};
constexpr EnumName states[] = {{0, "s"}, {1, "ns"}};
// nameOf() uses a transaction kind as an index into this table, so each row must stand at the
// position of its own number: kind 5 has to find "ReadUnique" in the sixth row. A new kind needs
// its row at the matching place, without gaps.
constexpr EnumName operations[] = {
    {0, "ReadNoSnoop"}, {1, "ReadOnce"}, {2, "ReadClean"}, {3, "ReadShared"}, {4, "ReadNotSharedDirty"}, {5, "ReadUnique"},
    {6, "CleanShared"}, {7, "CleanInvalid"}, {8, "MakeInvalid"}, {9, "CleanUnique"}, {10, "MakeUnique"}, {11, "WriteNoSnoop"},
    {12, "PseudoWriteOnce"}, {13, "WriteUnique"}, {14, "WriteLineUnique"}, {15, "WriteBack"}, {16, "WriteClean"}, {17, "Evict"},
    {18, "Default"}, {19, "Memory_Barrier"}, {20, "SynchronisationBarrier"}, {21, "NoOperation"}, {22, "DebugRead"}, {23, "DebugWrite"},
};
using Change = CacheTraceSources::LineChange;
// The codes are characters, so the STATE field holds 73 ('I') for a line that was invalid.
// WasClean and WasDirty differ only in case, 'X' and 'x'. Cleaning and invalidating share the
// codes but need a table each, because the outcome differs: 'x' reads "was dirty now clean" here
// and "was dirty now invalid" in the next table.
constexpr EnumName cleaned[] = {{Change::WasInvalid, "invalid"}, {Change::OtherSpaceDirty, "unaffected and dirty"}, {Change::OtherSpaceClean, "unaffected and clean"},
                                {Change::WasClean, "already clean"}, {Change::WasDirty, "was dirty now clean"}};
constexpr EnumName invalidated[] = {{Change::WasInvalid, "invalid already"}, {Change::OtherSpaceDirty, "unaffected and dirty"}, {Change::OtherSpaceClean, "unaffected and clean"},
                                    {Change::WasClean, "was clean now invalid"}, {Change::WasDirty, "was dirty now invalid"}};

// For example, 0x2FF means 15 for both the inner and the outer type and 2 for the domain, which
// attributesOf() writes as WB-cacheable, WB-cacheable and osh.
constexpr const char *attributesText = "The memory attributes used for the allocation.  bits[3:0] are the inner ACACHE, bits[7:4] are the outer ACACHE, "
                                       "bits[9:8] are ADOMAIN, bits[12:10] are APROT, the rest are undocumented.";
constexpr const char *lineAddressText = "The security world and address of the first byte of the line, the MSB encodes the NS bit.";
constexpr std::uint16_t longestLine = 2048;

// Shared by the events whose field is named and described exactly like this. Evictions and
// cleaning by set and way describe theirs without the leading "The", and the entry events name it
// in lower case, so putting this one there would change what trace tools see.
constexpr TraceField space = choice("PAS", 4, "The Physical Address Space", spaces);
constexpr TraceField lineAddress = number("NS_ADDR", 8, lineAddressText);
constexpr TraceField masterId = number("MASTER_ID", 4, "Indicates the master associated with this monitor");
constexpr TraceField isShared = choice("IS_SHARED", 1, "Is the access shared", sharing);
constexpr TraceField isPreload = choice("IS_PRELOAD", 1, "Is the access a preload", preloading);

// Hits and misses have the same four fields and differ only in how the latency is described, so a
// tool can read both in the same way.
constexpr TraceField hitFields[] = {isShared, isPreload, masterId, number("LATENCY", 8, "Cache latency in ticks per access")};
constexpr TraceField missFields[] = {isShared, isPreload, masterId, number("LATENCY", 8, "Cache miss latency in ticks per access")};

constexpr TraceField entryIndex = number("entry_index", 4, "The entry index in the cache.");
constexpr TraceField entryAddress = number("entry_begin_address", 8, "The start address of the entry.");
constexpr TraceField entryState{"ns", "The security state of the line", FieldKind::Enumeration, 1, 0, states};
constexpr TraceField entryOperation = choice("ace_operation", 4, "The ACE operation that operated on this line.", operations);
constexpr TraceField accessAddress = number("trans_begin_address", 8, "The start address of the transaction.");
// Unlike the fields with a fixed size, this one has size 0 and gives its limit separately, since
// the length of a line depends on the cache's geometry.
constexpr TraceField lineData{"data", "The data in the cache line.", FieldKind::Unsigned, 0, longestLine};
constexpr TraceField entrySpace = choice("pas", 4, "The Physical Address Space", spaces);
constexpr TraceField afterReadFields[] = {
    entryIndex, entryAddress, entryState, boolean("snoop", "This transaction is a snoop transaction"), entryOperation,
    boolean("unique", "Is the line ACE-unique."), boolean("dirty", "Is the line ACE-dirty."), accessAddress, lineData, entrySpace};
// The fields after a read without "snoop", "unique" and "dirty". The others are the same
// constants, so a change to one of them shows in both events.
constexpr TraceField afterWriteFields[] = {entryIndex, entryAddress, entryState, entryOperation, accessAddress, lineData, entrySpace};

// The numbers jump from 9 to 16, so the position of a row isn't its number here. Don't index this
// table as nameOf() does with the one for operations.
constexpr EnumName atomicOperations[] = {
    {0, "add"}, {1, "bit_clear"}, {2, "exclusive_or"}, {3, "bit_set"}, {4, "signed_max"}, {5, "signed_min"}, {6, "unsigned_max"}, {7, "unsigned_min"},
    {8, "swap"}, {9, "compare_and_swap"}, {16, "metadata_op"},
};
// The incoming data may be twice as long as the prior data, because compare-and-swap brings two
// operands: with 16 bytes each, the compare value and then the replacement fill all 32 bytes.
constexpr TraceField afterAtomicFields[] = {
    number("master_id", 4, "The master ID for the associated transaction"), entryIndex, entryAddress, entryState, accessAddress,
    choice("atomic_operation", 4, "The operation that operated on this line.", atomicOperations), boolean("be", "The far atomic's big-endian flag."),
    {"incoming_data", "The incoming data from the far atomic.  For CAS operations then this\nis compare-value and then the replacement-value", FieldKind::Unsigned, 0, 32},
    {"prior_data", "The data that will be returned as the 'prior' data of the far atomic.", FieldKind::Unsigned, 0, 16}, lineData, entrySpace};

// As memory reports atomic operations, but with their names
const std::vector<TraceField> atomicBelowFields = [] {
    // The fields belong to the bus code and come as a read-only span, so they are copied before
    // one of them is changed. This runs during static initialisation, unlike the constexpr tables
    // around it, so a CacheTraceSources has to be constructed after that.
    const std::span<const TraceField> fields = qx::atomicAccessFields(true);
    std::vector<TraceField> own(fields.begin(), fields.end());
    // Relies on the operation being the fourth field of the bus's list. Its description is kept,
    // and only the name, the size and the value names are set here. If that list changes its
    // order, this index must follow.
    own[3] = choice("OPERATION", 4, own[3].description, atomicOperations);
    return own;
}();

constexpr const char *portList = "A list of port numbers that were disabled.", *firstPorts = "The bitmap of the first 32 upstream ports that are disabled.";
// A bitmap of 4 bytes has room for ports 0 to 31 only. Port 40, for instance, can appear in the
// lists alone, which is why both port events carry lists beside their bitmaps.
constexpr std::uint16_t mostPorts = 384;
constexpr TraceField unaskedFields[] = {number("old_bitmap", 4, firstPorts), number("new_bitmap", 4, firstPorts),
                                        {"old_bitmap_list", portList, FieldKind::Unsigned, 0, mostPorts}, {"new_bitmap_list", portList, FieldKind::Unsigned, 0, mostPorts}};
// Takes the two list fields from the table above by position, so these must stay third and fourth
// there.
constexpr TraceField untoldFields[] = {number("old_bitmap", 4, "The old bitmap of disabled ports"), number("new_bitmap", 4, "The new bitmap of disabled ports"),
                                       unaskedFields[2], unaskedFields[3]};
constexpr TraceField filledFields[] = {lineAddress, number("ENTRY_INDEX", 4, "The entry index the line has been loaded into."),
                                       number("MEMORY_ATTRIBUTES", 4, attributesText), number("MASTER_ID", 4, "The master ID for the associated transaction."), space};
// Has no master, unlike a line fill. Otherwise the fields are those of filledFields, with another
// description of the index.
constexpr TraceField writtenFields[] = {lineAddress, number("ENTRY_INDEX", 4, "The entry index the line has been written into."),
                                        number("MEMORY_ATTRIBUTES", 4, attributesText), space};
constexpr TraceField invalidFields[] = {number("ENTRY_INDEX", 4, "The entry index that has become invalid.")};
constexpr TraceField dirtyFields[] = {number("ENTRY_INDEX", 4, "The entry index that has become clean or dirty."), number("STATUS", 1, "True if the line was made dirty")};
constexpr TraceField evictionFields[] = {
    number("ENTRY_INDEX", 4, "The entry index of the victim"), boolean("NON_SECURE", "If true the victim was NonSecure"),
    number("ADDRESS", 8, "Base address of the victim cache line"), boolean("CLEAN", "If true the cache retained the cache line after writing the dirty data"),
    choice("PAS", 4, "Physical Address Space", spaces)};
constexpr TraceField mixedFields[] = {number("ENTRY_INDEX", 4, "The entry index that has collided."), lineAddress, space};
constexpr TraceField bothStatesFields[] = {
    number("PADDR", 8, "The address of the affected cache line"), number("INDEX0", 4, "The cache line index of the affected cache line"),
    number("TAG0", 8, "The tag data of the affected cache line"), number("INDEX1", 4, "The cache line index of the other regime cache line"),
    number("TAG1", 8, "The tag data of the other regime cache line")};
// Encoded like the address of a line: bit 63 tells the world and the bits below hold the address,
// so a consumer has to split them before it compares addresses.
constexpr TraceField pageAddress = number("NS_ADDR", 8, "The security world and address of the first byte of the page, the MSB encodes the NS bit.");
constexpr TraceField mixedPageFields[] = {pageAddress, space};
constexpr TraceField pageMismatchFields[] = {pageAddress, number("TXATTR", 4, "Attributes of the transaction"), number("LINEATTR", 4, "Attributes of the cache allocated lines"),
                                             number("LINES", 4, "Number of cache lines already allocated"), space};
constexpr TraceField mismatchedLineFields[] = {number("PADDR", 8, "address of this cache line"), number("TAG", 8, "tag data of this cache line")};
// The names in the placeholders must match those in mismatchedLineFields. Each list in parentheses
// is chosen from by the value of the bits before it. A tag with bits 63:62 equal to 2, bit 1 set,
// bits 59:58 equal to 1 and the other bits shown clear reads "Ud-ns-", then the address, then
// "-ish". Bits 56 and 57 add words only when they are set.
constexpr const char *mismatchedLineText =
    "Information about allocated lines in page.\nDISPLAY %{TAG[1]:(u|U)}%{TAG[2]:(d|D)}-%{TAG[63:62]:( s|rt|ns|rl)}-%{PADDR}-%{TAG[59:58]:(nsh|ish|osh|sys)}"
    "%{TAG[56]:(|-iHittable)}%{TAG[57]:(|-oHittable)}";

// How trace tools write out a word of attributes
std::string attributesOf(const std::string &field)
{
    // Writes one 4-bit memory type, taken from the given bits of the field. The first list has
    // sixteen entries, one for each type. The second joins the type with bits 14:13, so type 0
    // selects among entries 0 to 3 and type 1 among entries 4 to 7. For instance, type 1 with bits
    // 14:13 equal to 1 gives 1 * 4 + 1 = 5, "nGRE". Larger types fall to the empty last entry, as
    // only the device types have such a suffix.
    const auto type = [&](const std::string &bits, const char *transient) {
        return "%{" + field + "[" + bits + "]:(device-|device-|noncacheable-non-bufferable|noncacheable|wRmb|wRmB|WT-cacheable|WB-cacheable|Rwmb|RwmB|WT-cacheable|"
               "WB-cacheable|RWmb|RWmB|WT-cacheable|WB-cacheable)}%{" + field + "[" + bits + ".14:13]:(nGnRnE|nGRnE?|GnRnE?|GRnE?|nGnRE|nGRE|GnRE?|GRE|)}%{" + field + "["
               + transient + "]:(|-transient)}";
    };
    // The inner type lies in bits 3:0 with its transient flag in bit 15, the outer one in bits 7:4
    // with bit 16. The rest is written once, since it applies to the whole word.
    return "\n        inner-" + type("3:0", "15") + " outer-" + type("7:4", "16") + " shareability: %{" + field + "[9:8]:(nsh|ish|osh|sys)}%{" + field
           + "[21.24]:(|TranslatedAccess|NonStallable|TransFaultFlow)}%{" + field + "[22]:(|NonAddressBasedRouted)}%{" + field + "[25]:(|HasMetaData)}\n";
}

// Joined at run time because attributesOf() builds the same layout for two fields, whose names
// must be those in pageMismatchFields. The constructor passes on a pointer to its characters, so
// the string has static storage and must not change afterwards. An NS_ADDR of 0x8000000000001000
// is shown as non-secure with the address 1000.
const std::string pageMismatchText =
    "Attributes differ between page and line in cache from same page.\nDISPLAY Mismatch in attributes for page including address "
    "%{NS_ADDR[63]:( s|ns)}-%{NS_ADDR[62:0]:x}\n    %{LINES:d} cache lines are allocated with attributes:"
    + attributesOf("LINEATTR") + "    but transaction attributes are:" + attributesOf("TXATTR") + "\nPRIMARY KEY NS_ADDR";

// Both lines print the same PADDR, because the two entries differ in security state and not in
// address. TAG0 and INDEX0 describe the affected line, TAG1 and INDEX1 the one of the other
// regime.
constexpr const char *bothStatesText =
    "Cache hit at S and NS versions of the same physical address\nDISPLAY At PAddr %{PADDR}\n"
    "Line index %{INDEX0} is for %{TAG0[1]:(u|U)}%{TAG0[2]:(d|D)}-%{TAG0[63:62]:( s|rt|ns|rl)}-%{PADDR}-%{TAG0[59:58]:(nsh|ish|osh|sys)}%{TAG0[56]:(|-iHittable)}%{TAG0[57]:(|-oHittable)}\n"
    "Line index %{INDEX1} is for %{TAG1[1]:(u|U)}%{TAG1[2]:(d|D)}-%{TAG1[63:62]:( s|rt|ns|rl)}-%{PADDR}-%{TAG1[59:58]:(nsh|ish|osh|sys)}%{TAG1[56]:(|-iHittable)}%{TAG1[57]:(|-oHittable)}\n"
    "    i.e. same address but different security regimes and one or more are dirty\n"
    "    This is not an error if different memory is backing the lines,\n"
    "    but otherwise can cause unpredictable cache incoherency.\n\nPRIMARY KEY PADDR\n";
constexpr TraceField abortFields[] = {
    number("ADDRESS", 8, "Address of the transaction that imprecise aborted."), number("DOWNSTREAM_PORT_INDEX", 4, "The downstream port index that received the imprecise abort"),
    boolean("NS", "The NS state of the transaction (true is non-secure)"), boolean("DECERR", "True if this is a DECERR response."), choice("PAS", 4, "The Physical Address Space.", spaces)};

constexpr TraceField setWayIndex = number("ENTRY_INDEX", 4, "The entry index the set-way operation has mapped to.");
constexpr TraceField setWayState = boolean("IS_NON_SECURE", "If the invalidate operation is non-secure (and so only affects non-secure lines), or secure (and so affects both).");
constexpr TraceField cleanFields[] = {setWayIndex, setWayState, choice("STATE", 1, "Line transformation incurred", cleaned), choice("PAS", 4, "Physical Address Space", spaces)};
constexpr TraceField invalidateFields[] = {setWayIndex, setWayState, choice("STATE", 1, "Line transformation incurred", invalidated), space};
// The flag alone can't tell all four worlds apart: it is true for both non-secure and realm, and
// false for both secure and root. The space that follows settles which one it was.
constexpr TraceField invalidateAllFields[] = {
    boolean("IS_NON_SECURE", "True if the invalidate operation is non-secure or realm, otherwise false:\n    * Non-secure invalidates only non-secure lines\n"
                             "    * Secure invalidates secure and non-secure lines\n    * Realm invalidates realm and non-secure lines\n"
                             "    * Root invalidates lines from any world."),
    space};

}

// The sources for hits and for entries after an access share one listener, and the two for pages
// share the other, so the cache learns when it must stop making such accesses directly. Members
// are initialised in the order of their declaration in the class, so keep this list in that order.
CacheTraceSources::CacheTraceSources(const Listener &accessesWatched, const Listener &pagesWatched)
    : unaskedPorts("change_upstream_disabled_ports", "This reports a bitmap of which upstream ports of the cache are _disabled_ and so no snoop requests are sent to them.", unaskedFields)
    , untoldPorts("change_dvm_disabled_ports", "This reports a bitmap of which ports are disabled to receive DVM messages.", untoldFields)
    , readHit(accessesWatched, "CACHE_READ_HIT", "Read access cache hit. Note that this trace source causes a large slowdown in the simulation.", hitFields)
    , writeHit(accessesWatched, "CACHE_WRITE_HIT", "Write access cache hit. Note that this trace source causes a large slowdown in the simulation.", hitFields)
    , readMiss("CACHE_READ_MISS", "Read access cache miss and cache miss latency.", missFields)
    , writeMiss("CACHE_WRITE_MISS", "Write access cache miss and cache miss latency.", missFields)
    , afterRead(accessesWatched, "entry_after_read", "A cache line has been read.", afterReadFields)
    , afterWrite(accessesWatched, "entry_after_write", "A cache line has been written.", afterWriteFields)
    , afterAtomic(accessesWatched, "entry_after_far_atomic", "A cache line has had a far atomic applied to it.", afterAtomicFields)
    , atomicBelow("ATOMIC_SLAVE_ACCESS", "Information on the atomic operation at slave side.", atomicBelowFields)
    , lineFilled("ALLOC_LINEFILL", "The system allocated a complete line fill into the RAMs. This happens when the cache has to read the data for a line fill from potentially upstream or downstream.", filledFields)
    , lineWritten("ALLOC_WRITE", "The system allocated a complete line write into the RAMs. This happens when the cache receives a complete cache line write. It need not read from anywhere.", writtenFields)
    , lineInvalid("ENTRY_BECOMES_INVALID", "An entry is now invalid. The cause could be any reason.", invalidFields)
    , lineDirty("ENTRY_SET_DIRTY", "Entry change, clean/dirty.", dirtyFields)
    , eviction("EVICTION", "A line was evicted from the cache", evictionFields)
    , mixedAttributes("ERROR_MIXED_ATTRIBUTES_LINE", "Mismatched line and transaction attributes.", mixedFields)
    , mixedPage(pagesWatched, "ERROR_MIXED_ATTRIBUTES_PAGE", "Attributes differ between page and lines in cache from the same page.", mixedPageFields)
    , pageMismatch(pagesWatched, "ArchMsg.Error.cached_attributes_mismatch", pageMismatchText.c_str(), pageMismatchFields)
    , mismatchedLine("ArchMsg.Error.cached_attributes_mismatch#lineinfo", mismatchedLineText, mismatchedLineFields)
    , dirtyInBothStates("ArchMsg.Warning.ns_s_dirty_hit", bothStatesText, bothStatesFields)
    , lateAbort("IMPRECISE_ABORT", "An operation produced an imprecise abort. Usually this is a WriteBack/WriteClean operation receiving an error response.", abortFields)
    , cleanBySetWay("MAINTENANCE_CLEAN_SET_WAY", "A cache maintenance by set-way operation occurred, possibly the 'clean' part of a clean-and-invalidate operation.", cleanFields)
    , invalidateBySetWay("MAINTENANCE_INV_SET_WAY", "A cache maintenance by set-way operation occurred, possibly the 'invalidate' part of a clean-and-invalidate operation.", invalidateFields)
    , invalidateAll("MAINTENANCE_INVALIDATE_ALL", "A cache maintenance invalidate-all operation occurred.", invalidateAllFields)
{
    // Each of these thirteen sources gets its own byte, and the last three of the sixteen stay 0.
    // areLinesWatched() reads them as one 128-bit number, so a single flag that isn't 0 makes it
    // true. There is room for three more sources before the pointer would leave the array. Sources
    // missing here, such as those for set-way maintenance, don't affect that answer.
    std::uint8_t *flag = linesWatched.data();
    for (kq::EventSourceBase *const source : std::initializer_list<kq::EventSourceBase *>{
             &readHit, &writeHit, &readMiss, &writeMiss, &afterRead, &afterWrite, &lineFilled, &lineWritten, &lineInvalid, &lineDirty, &eviction, &dirtyInBothStates, &mixedAttributes})
        source->addActiveFlag(flag++);
}

const char *CacheTraceSources::nameOf(qx::TransactionKind kind)
{
    // There is no range check, so the kind must be one of the 24 in the table.
    return operations[static_cast<std::size_t>(kind)].name;
}

void CacheTraceSources::publish(kq::ComponentTrace &registry)
{
    // Lists all 24 sources of the class, so a new one has to be added here too. The registry gets
    // plain pointers to members, which means that this object must stay at its address for as long
    // as they are used.
    for (kq::EventSourceBase *source : std::initializer_list<kq::EventSourceBase *>{
             &unaskedPorts, &untoldPorts, &lineFilled, &lineWritten, &lineInvalid, &lineDirty, &mixedAttributes, &mixedPage, &pageMismatch, &mismatchedLine, &dirtyInBothStates, &readHit, &writeHit, &readMiss, &writeMiss,
             &afterRead, &afterWrite, &afterAtomic, &atomicBelow, &cleanBySetWay, &invalidateBySetWay, &invalidateAll, &lateAbort, &eviction})
        registry.addTraceSource(source);
}

}
