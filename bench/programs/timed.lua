-- Runs the program whose file is named. Prints its result, the milliseconds that it took, and those
-- that compiling took.
local compileRounds = 20
local start = os.clock()
local program
for _ = 1, compileRounds do program = assert(loadfile(arg[1])) end
local compiled = os.clock()
local result = program()
collectgarbage()  -- as the other languages give back what they used
local done = os.clock()
print(string.format("%d %.2f %.2f", result, (done - compiled) * 1000,
                    (compiled - start) * 1000 / compileRounds))
