#pragma once

#include <set>
#include <string>
#include <vector>

namespace host {

// A file beside those of a checkpoint, which holds the name of the model and a checksum of each file. It keeps checkpoints that were
// damaged or changed from being restored.
class CheckpointSeal {
public:
    // The checkpoint's files are those whose names begin with one of names, and a dash.
    CheckpointSeal(std::string directory, std::string model, std::vector<std::string> names);

    void write() const;
    // Throws std::runtime_error with what is wrong.
    void check() const;

private:
    std::string file() const;
    std::set<std::string> listFiles() const;

    const std::string directory, model;
    const std::vector<std::string> names;
};

} // namespace host
