#pragma once

#include <exception>
#include <string>

// A defect in an image file, or a wrong parameter.
class ObjectLoaderError : public std::exception {
public:
    // A line number of 0 or more is added to the text.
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
