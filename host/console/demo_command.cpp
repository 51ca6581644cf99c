/*
 * Shows two plugin classes at work on fixed data and prints what they give. ShowPluginsAtWork
 * loads the plugins first, since the two functions make their objects from the host by class name.
 */
#include <cstdio>

#include "host/console/commands.h"
#include "host/host.h"

namespace console {
namespace {

void ShowRegEx(host::Host& host) {
  const char* text = "On 2004-05-17 she wrote, on 2004-06-02 he answered.";
  host::Object regEx = host.New("RegEx");
  regEx.Set("SearchPattern", "(\\d+)-(\\d+)-(\\d+)");
  // Turns the three groups around: 2004-05-17 becomes 17.05.2004.
  regEx.Set("ReplacementPattern", "$3.$2.$1");
  regEx.Get("Options").AsObject().Set("ReplaceAllMatches", true);

  host::Object match = regEx.Call("Search", text).AsObject();
  std::printf("RegEx\n  text       %s\n  first date %s, at %d\n  rewritten  %s\n", text,
              match.Call("SubExpressionString", 0).AsString().c_str(),
              match.Call("SubExpressionStart", 0).AsInteger(),
              regEx.Call("Replace", text).AsString().c_str());
}

void ShowMemoryBlock(host::Host& host) {
  host::Object block = host.New("MemoryBlock", 16);
  block.Call("SetString", "bytes", 0);
  // The five letters fill bytes 0 to 4 and the number bytes 8 to 15, so neither overwrites the
  // other in the block of 16.
  block.Assign("DoubleValue", 8, 1.5);
  std::printf("MemoryBlock\n  as text    %s\n  as number  %g\n  as bytes  ",
              block.Call("GetString", 0, 5).AsString().c_str(),
              block.Call("DoubleValue", 8).AsDouble());
  for (unsigned byte : block.Bytes()) std::printf(" %02x", byte);
  std::printf("\n");
}

}  // namespace

int ShowPluginsAtWork(const std::vector<std::string>& arguments) {
  if (!arguments.empty()) return kWrongArguments;
  host::Host host;
  host.Load("KSRegEx350");
  host.Load("plugin");
  ShowRegEx(host);
  ShowMemoryBlock(host);
  return 0;
}

}  // namespace console
