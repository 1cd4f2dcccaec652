#pragma once

#include "Host/Machine.h"

#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <string>
#include <unistd.h>

// The files of a checkpoint, by name.
using Files = std::map<std::string, std::string>;

class Directory {
public:
    Directory()
    {
        static int count = 0;
        path = std::filesystem::temp_directory_path() / ("quorin-checkpoint-" + std::to_string(::getpid()) + '-' + std::to_string(++count));
        std::filesystem::remove_all(path); // left by a process that had the same number, and was killed
        std::filesystem::create_directories(path);
    }
    ~Directory() { std::filesystem::remove_all(path); }

    std::string name() const { return path; }
    Files files() const
    {
        Files result;
        for (const auto &entry : std::filesystem::directory_iterator(path)) {
            std::ostringstream text;
            text << std::ifstream(entry.path(), std::ios::binary).rdbuf();
            result[entry.path().filename()] = text.str();
        }
        return result;
    }

private:
    std::filesystem::path path;
};

inline Files stateOf(host::Machine &machine)
{
    const Directory directory;
    machine.save(directory.name());
    return directory.files();
}

// Puts the second machine into the state of the first one, by a checkpoint.
inline void copyState(host::Machine &from, host::Machine &to)
{
    const Directory directory;
    from.save(directory.name());
    to.restore(directory.name());
}

// The first line in which two states differ.
inline std::string differenceBetween(const Files &expected, const Files &found)
{
    for (const auto &[name, text] : expected) {
        if (!found.contains(name))
            return name + " is missing";
        if (text == found.at(name))
            continue;
        std::istringstream left(text), right(found.at(name));
        std::string expectedLine, foundLine;
        for (int line = 1; std::getline(left, expectedLine); ++line)
            if (!std::getline(right, foundLine) || expectedLine != foundLine)
                return name + ":" + std::to_string(line) + ": " + expectedLine.substr(0, 300) + " became " + foundLine.substr(0, 300);
        return name + " became longer";
    }
    return "";
}
