local function build()
  local parts = {}
  for i = 1, 50000 do parts[i] = tostring(i) .. "," end
  return table.concat(parts)
end

local function countLetters(text, letter)
  local count = 0
  for i = 1, #text do
    if text:sub(i, i) == letter then count = count + 1 end
  end
  return count
end

local text = build()
local sum = countLetters(text, "7")
for i = 1, 50000, 500 do
  sum = (sum + text:find("," .. tostring(i + 1) .. ",", 1, true)) % 10007
end
return sum
