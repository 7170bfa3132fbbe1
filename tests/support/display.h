#pragma once

namespace test {

/// Starts a display and a window manager that only this process uses, and that end with it.
void StartDisplay();

}
