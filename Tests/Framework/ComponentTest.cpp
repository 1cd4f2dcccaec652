// Tests what all components have in common: names, children, messages to the host, debug interfaces, and ports.

#include "Framework/CAInterface.h"
#include "Framework/Component.h"

#include <gtest/gtest.h>

#include <ostream>

namespace {

// Notes its name in the log when the host initialises it, through the control port.
struct Unit : kq::Component {
    Unit(const std::string &name, std::string &log) : Component(name, nullptr), log(log)
    {
        control.init.addBehaviour<&Unit::init>(this);
        control.populateOskiMap.addBehaviour<&Unit::populateOskiMap>(this);
    }
    void init() { log += getHierarchicalName() + " "; }

    std::string &log;
};

struct Host : kq::KQControlProtocol {
    Host() { message.addBehaviour<&Host::hear>(this); }
    void hear(const std::string &text, int severity) { heard += std::to_string(severity) + text + " "; }

    std::string heard;
};

struct Service : zorvane::CAInterface {
    CAInterface *ObtainInterface(const char *, std::uint32_t, std::uint32_t *) override { return nullptr; }
};

} // namespace

TEST(Component, TakesItsNamesFromTheInstanceName)
{
    const struct { const char *instance, *name, *hierarchical; } cases[] = {{"x", "x", "x"}, {"p:q", "q", "p.q"}, {"a:b:c", "c", "a:b.c"}};
    for (const auto &test : cases) {
        kq::Component component(test.instance, nullptr);
        EXPECT_EQ(component.getName(), test.name);
        EXPECT_EQ(component.getHierarchicalName(), test.hierarchical);
    }
}

TEST(Component, HostDrivesTheTreeAndHearsItsMessages)
{
    std::string log;
    Host host;
    Unit top("top", log);
    auto *left = new Unit(top.colonQualifiedName("left"), log);
    auto *leaf = new Unit(left->colonQualifiedName("leaf"), log);
    top.addChild(left);
    left->addChild(leaf);
    top.addChild(new Unit(top.colonQualifiedName("right"), log));
    kq::connectPorts(host, top.findPort("$control"));

    host.init();
    EXPECT_EQ(log, "top top.left top.left.leaf top.right ");

    leaf->messagef(kq::Component::Warning, "%d of %s", 3, "4");
    leaf->stream(kq::Component::Info) << "hi" << std::flush << std::flush;
    EXPECT_EQ(host.heard, "03 of 4 1hi ");

    top.removeChild(left);
    log.clear();
    host.init();
    EXPECT_EQ(log, "top top.right ");
    delete left;
}

TEST(Component, CollectsDebugInterfacesUnderDottedNames)
{
    std::string log;
    Service service;
    Unit top("top", log);
    auto *core = new Unit("top:cpu0", log);
    top.addChild(core);
    top.registerOskiInterface("", &service);
    core->registerOskiInterface("", &service);
    core->registerOskiInterface("core", &service);

    kq::OskiMap map;
    top.control.populateOskiMap(map, "");
    std::string keys;
    for (const auto &[key, interface] : map)
        keys += key + " ";
    EXPECT_EQ(keys, "top top.cpu0 top.cpu0.core ");

    Unit second("top", log);
    Service itsOwn;
    second.registerOskiInterface("", &itsOwn);
    Host host;
    kq::connectPorts(host, second.control);
    second.populateOskiMap(map, "");
    EXPECT_EQ(map.at("top"), &service);
    EXPECT_NE(host.heard.find("two components 'top'"), std::string::npos) << "a checkpoint would lack one";
}

TEST(Component, ReportsMissingAndDoublePorts)
{
    kq::Component component("top", nullptr);
    kq::Port first, second;
    component.publishPeerPortIndexed("irq", first, 3);
    EXPECT_EQ(&component.findPort("irq", 3), &first);
    EXPECT_EQ(first.getHierarchicalName(), "top.irq[3]");

    testing::internal::CaptureStdout();
    component.publishPeerPort("irq[3]", second);
    EXPECT_NE(testing::internal::GetCapturedStdout().find("a port with that name already exists!"), std::string::npos);
    EXPECT_EQ(component.findPortIfExists("irq[3]"), &first);

    kq::Port tenth;
    component.publishPeerPortIndexed("irq", tenth, 10);
    component.publishPeerPortIndexed("ppi", kq::NullPort::instance(), 0);
    EXPECT_EQ(kq::NullPort::instance().getHierarchicalName(), "(unpublished port)") << "other components have it, too, and for longer";
    testing::internal::CaptureStdout();
    EXPECT_FALSE(component.findPort("fiq").connectTo(first));
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "findPort() failed for 'fiq' in top (kq::Component)\nPublished ports are:\n"
              "\t$control\tkq::KQControlProtocol\n\t$extra_control_port\tkq::Port\n\tirq[3..10]\tkq::Port\n");
}

TEST(ComponentDeathTest, UnheardFatalMessageEndsTheProcess)
{
    kq::Component component("top", nullptr);
    testing::internal::CaptureStdout();
    component.message("text", 3);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "text\n");
    EXPECT_EXIT(component.message("no way on", kq::Component::Fatal), testing::KilledBySignal(SIGABRT), "");
}
