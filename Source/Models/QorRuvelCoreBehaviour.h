#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

class CoreFeatures;
class ProcessorCore;
class QorRuvel;
class SysCoproc;
class UnpredictablePolicy;
struct CoreCacheConfiguration;
struct CoreMemoryConfiguration;

namespace kq {
class ParameterMap;
}

// Everything in which the product models of the 64-bit core family differ. Each core model object
// (QorRuvel) drives a group of equal cores and has one behaviour, chosen by the model's name. It answers
// questions about the model, creates the model's units for each core, and may adjust the records that
// the core model fills from its parameters.
//
// The core model calls the operations in the order in which they stand here.
class QorRuvelCoreBehaviour {
public:
    class SystemRegisterProxy;

    explicit QorRuvelCoreBehaviour(QorRuvel &core);
    virtual ~QorRuvelCoreBehaviour();
    QorRuvelCoreBehaviour(const QorRuvelCoreBehaviour &) = delete;
    QorRuvelCoreBehaviour &operator=(const QorRuvelCoreBehaviour &) = delete;

    // The behaviour of a product that an envelope model runs as.
    void markV8Envelope() { v8EnvelopeMarked = true; }
    void markV9Envelope() { v9EnvelopeMarked = true; }

    // --- While the core model is built -----------------------------------------------------------

    virtual void configure(const kq::ParameterMap &) {}
    // One proxy for each core of the group, at most 8, in their order.
    virtual void createRegisterProxies(const std::vector<ProcessorCore *> &cores) = 0;

    // Per core, after the core model filled the records.
    virtual void configureCoreRecord(CoreFeatures &, std::uint32_t /*core*/, const kq::ParameterMap &) {}
    virtual void configureCoreMemoryRecord(CoreCacheConfiguration &) {}
    virtual std::unique_ptr<UnpredictablePolicy> createUnpredictablePolicy(const CoreFeatures &features,
                                                                           const CoreCacheConfiguration &caches,
                                                                           const kq::ParameterMap &clusterParameters,
                                                                           const kq::ParameterMap &coreParameters) = 0;
    // Once, after all cores.
    virtual void configureGroupRecord(CoreMemoryConfiguration &) {}
    virtual void postConfigure(const kq::ParameterMap &) {}

    // Per core, around the creation of its architectural registers.
    virtual void beforeArchitecturalRegisters(ProcessorCore &, SysCoproc &) {}
    void addImplementationDefinedRegisters(ProcessorCore &core, SysCoproc &registers);

    virtual void publishPorts() {}
    virtual void connectPorts() {}

    // --- While it runs ---------------------------------------------------------------------------

    void resetAllProxies();
    void resetProxy(std::uint32_t core, std::uint32_t level);

    // --- Questions about the model ---------------------------------------------------------------

    enum ProfileKind : std::uint32_t { AProfile = 0, RProfile = 1 };

    virtual std::uint32_t getProfileKind() const = 0;
    virtual std::uint32_t getModelGroupCode() const = 0;
    virtual std::uint32_t getCoreType() const = 0;
    // The core's own type after those of the envelope models that run as it.
    std::vector<std::uint32_t> getCoreTypeList() const;
    // Which bits of a PERIPHBASE value count.
    virtual std::uint64_t getPeriphbaseMask() const = 0;
    virtual bool isExtensionAllowed(const std::string &, const CoreFeatures *) const { return false; }

    SystemRegisterProxy &proxyOf(const ProcessorCore &core) const { return *proxyByCore.at(&core); }

protected:
    void addProxy(ProcessorCore &core, std::unique_ptr<SystemRegisterProxy> proxy);

    QorRuvel &core;

private:
    std::vector<std::unique_ptr<SystemRegisterProxy>> proxies;
    std::map<const ProcessorCore *, SystemRegisterProxy *> proxyByCore;
    bool v8EnvelopeMarked = false;
    bool v9EnvelopeMarked = false;
};
