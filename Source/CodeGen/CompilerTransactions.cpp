/*
 * Writes code that starts, tests, commits and cancels transactions, while the unit Transactions
 * does the actual work. Failed checks lead to cold code that raises an exception. After a start, a
 * commit or a failure, the program counter is taken from the core's state, since the guest may
 * have to go on elsewhere.
 */
#include "CodeGen/Compiler.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/StateRuvel/Transactions.h"

// Transactions (FEAT_TME). Within one, memory is accessed in another way, for which there are other translations: where one begins or ends,
// the code goes on in those.

using namespace x64;

// Relies on the routine called before to have left the right address in the state. When a single
// instruction is executed, the code leaves here instead of proceeding.
void Compiler::goOnAtNewPc()
{
    code.mov(guestPc, variable(&state.pc));
    code.jump(singleInstruction ? stubs.leave : stubs.proceed);
}

void Compiler::transactionalMemoryCheck()
{
    CGLabel refused;
    callUnit(hostRoutine<&Transactions::arePermitted>, ruvel().transactions);
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, refused);
    cold.bind(refused);
    raise(cold, hostRoutine<&CoreState::raiseUndefinedInstruction>, currentSize);
}

void Compiler::transactionStartCheck(Reg rt)
{
    constexpr std::uint32_t trappedStart = 0x6E000000;
    CGLabel trapped;
    callUnit(hostRoutine<&Transactions::trappingLevel>, ruvel().transactions);
    code.test(ecx, ecx);
    code.jump(HostCondition::NotZero, trapped);
    cold.bind(trapped);
    // The test hasn't changed ecx, which still holds the level to trap to. The register's number
    // is placed from bit 5 up: register 3 gives 0x6E000060.
    raise(cold, hostRoutine<&CoreStateRuvel::raiseTrapToLevel>, ecx, trappedStart | rt.number() << 5);
}

void Compiler::transactionStart(Reg rt)
{
    callUnit(hostRoutine<&Transactions::start>, ruvel().transactions, rt.number(), addressArgument(nextPc()));
    goOnAtNewPc();
}

void Compiler::transactionTest(Reg rt)
{
    code.movzx(ecx, variable(&state.transactionDepth));
    store(rt, rcx);
}

void Compiler::transactionCommit()
{
    CGLabel none;
    callUnit(hostRoutine<&Transactions::commit>, ruvel().transactions, addressArgument(nextPc()));
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, none);
    cold.bind(none);
    raise(cold, hostRoutine<&CoreState::raiseUndefinedInstruction>, currentSize);
    goOnAtNewPc();
}

template <class Fail>
void Compiler::inTransaction(Fail &&fail)
{
    CGLabel none;
    // This comes before the comparison so that it counts on both paths and can't disturb the flags
    // that the jump tests.
    conditionFlags.payTime();
    code.cmp(variable(&state.transactionDepth), 0);
    code.jump(HostCondition::Equal, none);
    // Whether a transaction is active is only known when the code runs. If one is, the code never
    // gets to "none", as goOnAtNewPc jumps away.
    fail();
    goOnAtNewPc();
    code.bind(none);
}

void Compiler::transactionCancel(std::uint32_t reason)
{
    inTransaction([&] { callUnit(hostRoutine<&Transactions::cancel>, ruvel().transactions, reason); });
}

void Compiler::failTransactionIfActive(std::uint64_t cause, const char *instruction)
{
    inTransaction([&] { callUnit(hostRoutine<&Transactions::failByInstruction>, ruvel().transactions, cause, instruction); });
}

void Compiler::haltInTransactionCheck()
{
    failTransactionIfActive(Transactions::Error, "HLT");
}
