local function countSteps(startX, startY)
  local x, y, steps = 0.0, 0.0, 0
  while steps < 200 and x * x + y * y < 4 do
    x, y = x * x - y * y + startX, 2 * x * y + startY
    steps = steps + 1
  end
  return steps
end

local sum = 0
for row = 0, 299 do
  for column = 0, 299 do
    sum = (sum + countSteps(column / 100 - 2, row / 150 - 1)) % 10007
  end
end
return sum
