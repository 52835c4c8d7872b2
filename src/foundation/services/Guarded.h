// No exception leaves a slot or event handler.
#pragma once

#include <utility>

// Tells the user of the exception that is being handled, and logs it. An EAbort only goes to the log.
void ReportException();

// Runs the body of a slot:
//
//     connect(button, &QPushButton::clicked, this, [this] { Guarded([this] { Save(); }); });
template <class Body> void Guarded(Body&& body)
{
    try {
        std::forward<Body>(body)();
    } catch (...) {
        ReportException();
    }
}
