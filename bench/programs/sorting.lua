local last = 199999

local function sort(numbers, low, high)
  local i, j = low, high
  local middle = numbers[(low + high) // 2]
  while i <= j do
    while numbers[i] < middle do i = i + 1 end
    while numbers[j] > middle do j = j - 1 end
    if i <= j then
      numbers[i], numbers[j] = numbers[j], numbers[i]
      i = i + 1
      j = j - 1
    end
  end
  if low < j then sort(numbers, low, j) end
  if i < high then sort(numbers, i, high) end
end

local numbers = {}
local number, sum = 1, 0
for i = 0, last do
  number = (number * 7919 + 12345) % 100003
  numbers[i] = number
end
sort(numbers, 0, last)
for i = 0, last do sum = (sum * 3 + numbers[i]) % 10007 end
return sum
