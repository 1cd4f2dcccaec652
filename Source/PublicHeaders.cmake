# What others may include. All other headers can change at any time.
set(publicHeaders
    # Platforms
    Core/Timer/CounterInterface.h Host/Simulation.h Registry/InternalCpuFactory.h
    Framework/ClockDivider.h Framework/ClockTimer.h Framework/ComponentTrace.h Framework/KQControlProtocol.h Framework/MasterClock.h
    Framework/PChannel.h Framework/ParameterMap.h Framework/Signal.h Framework/ValuePort.h
    Bus/BusSlave.h Bus/QXBusExclusiveMonitor.h Bus/QXBusLogger.h Bus/QXBusMapper.h Bus/StreamingTransactionGenerator.h
    Bus/TransactionGenerator.h

    # Debuggers, checkpoints and traces
    Debug/Checkpoint/BaseCheckpoint.h Debug/Checkpoint/MemoryCheckpoint.h Debug/Checkpoint/WenxStreamInterface.h Debug/Oski.h
    Debug/OskiBase.h Debug/OskiExecutionControl.h Framework/TraceListener.h Host/ExecutionControl.h Host/MachineCheckpoint.h

    # Plug-ins
    Framework/CorePlugins.h Framework/CustomDatapath.h

    # Programs that load libquorin.so
    Disassembler/velin.h Framework/BackendCommand.h Framework/Version.h

    # What these include
    Bus/AddressRange.h Bus/Bus.h Bus/BusSlaveControl.h Bus/BusSlaveTraces.h Bus/Channel.h Bus/ChannelBusMaster.h Bus/DirectBlocks.h
    Bus/DownstreamRequestEndpoint.h Bus/IntervalMap.h Bus/LegacyTransactionForwarder.h Bus/MemoryPage.h Bus/PageGroups.h
    Bus/PartialPage.h Bus/QXBusMapperControl.h Bus/RemapDecisionGroup.h Bus/RemapRequest.h Bus/RemapTransactionIntermediary.h
    Bus/TransactionAttributes.h Bus/TransactionResult.h Bus/WaitingStores.h Debug/Checkpoint/CheckpointInterface.h
    Framework/CAInterface.h Framework/CAInterfaceRegistry.h Framework/ClockOutput.h Framework/ClockSignal.h Framework/Component.h
    Framework/ComponentRegistry.h Framework/ComponentWithSchedulerAccess.h Framework/Connectable.h Framework/Connector.h
    Framework/ConnectorBase.h Framework/EventSource.h Framework/FactoryPluginLoader.h Framework/FrequencyMultiplier.h
    Framework/FrequencySource.h Framework/IterationSafeList.h Framework/Node.h Framework/Port.h Framework/Scheduler.h
    Framework/SerializationInterface.h Framework/SharedInterfaceRegistry.h Framework/SimulationContext.h Framework/StreamInterface.h
    Framework/TraceInterface.h Framework/TraceSource.h Host/Scheduler.h Registry/OskiParameter.h Registry/OskiProtocol.h
    Registry/ParameterRow.h Registry/TargetInfo.h)
