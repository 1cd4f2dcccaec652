#pragma once

#include "Framework/SerializationInterface.h"

namespace cp {

// An array of objects whose length is fixed: that of elements. transfer(element) writes or reads the fields of each one.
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

// An array with an object for each element of a container, which a restore fills again. transfer(element) writes or reads the fields.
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
