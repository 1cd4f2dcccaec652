#pragma once

#include <set>
#include <string>
#include <vector>

namespace host {

// The model of a checkpoint and a list of its files with a sum over each, in a file beside them. Nothing of a checkpoint that was damaged or
// changed reaches a machine.
class CheckpointSeal {
public:
    // The files are those that begin with one of the names, and a dash.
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
