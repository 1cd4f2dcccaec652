#pragma once

#include "Framework/SerializationInterface.h"

namespace cp {

// An array of as many objects as there are elements here, whose fields transfer(element) describes.
template <class Elements, class Transfer>
void objectsField(SerializationInterface &serializer, const char *name, Elements &&elements, const Transfer &transfer)
{
    serializer.start_array(name, nullptr);
    for (auto &&element : elements) {
        serializer.start_object(nullptr);
        transfer(element);
        serializer.end_object(nullptr);
    }
    serializer.end_array(name);
}

// All elements of a container, each as an object whose fields transfer(element) describes.
template <class Element, class Container, class Transfer>
void elementObjectsField(SerializationInterface &serializer, const char *name, Container &elements, const Transfer &transfer)
{
    elementsField<Element>(serializer, name, elements, [&](Element &element) {
        serializer.start_object(nullptr);
        transfer(element);
        serializer.end_object(nullptr);
    });
}

}
