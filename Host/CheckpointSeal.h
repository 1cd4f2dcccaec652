#pragma once

#include <string>
#include <vector>

namespace host {

// A list of a checkpoint's files with a sum over each, in a file beside them. Nothing of a checkpoint that was damaged or
// changed reaches a machine.
class CheckpointSeal {
public:
    // The files are those that begin with one of the names, and a dash.
    CheckpointSeal(std::string directory, std::vector<std::string> names);

    void write() const;
    // Throws std::runtime_error with what is wrong.
    void check() const;

private:
    std::string file() const;

    const std::string directory;
    const std::vector<std::string> names;
};

} // namespace host
