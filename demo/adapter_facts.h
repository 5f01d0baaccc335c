#pragma once

/// Opens an adapter of each GPU family through the library's file, as a display driver does, and prints what
/// the library knows of it.
void PrintAdapterFacts(const char* library);
