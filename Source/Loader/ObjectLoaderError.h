#pragma once

#include <exception>
#include <string>

// A defect in an image file, or a wrong parameter.
class ObjectLoaderError : public std::exception {
public:
    // If the line number is 0 or more, the text mentions it.
    explicit ObjectLoaderError(std::string text, int line = -1);
    const char *what() const noexcept override { return message.c_str(); }

private:
    std::string message;
};

class ObjectLoaderErrorCouldNotOpenFile : public ObjectLoaderError {
public:
    using ObjectLoaderError::ObjectLoaderError;
};

// The file is of another format: the next format loader may try.
class ObjectLoaderErrorFormatNotRecognized : public ObjectLoaderError {
public:
    using ObjectLoaderError::ObjectLoaderError;
};
