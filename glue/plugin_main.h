// How a plug-in and its host find each other.
//
// The host calls the one function that a plug-in exports, KeskPluginMain, with its resolver. That
// announces the version of this interface and lets the plug-in register its classes and functions.
#pragma once

// Gives the address of a service of the host by name, or null.
using HostResolver = void* (*)(const char* serviceName);

// Defined by every plug-in: registers all it has. Called once, on the host's main thread.
void RegisterPlugin();

extern "C" __attribute__((visibility("default"))) void KeskPluginMain(HostResolver resolver);
