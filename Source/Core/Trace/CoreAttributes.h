#pragma once

class CoreFeatures;
namespace kq {
class ComponentTrace;
}

// Adds a source that tells trace tools, when they ask, what a core is. The features must outlive the registry.
void publishCoreAttributes(kq::ComponentTrace &registry, const CoreFeatures &features);
