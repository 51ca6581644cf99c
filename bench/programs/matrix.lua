local last = 149
local a, b, c = {}, {}, {}
for i = 0, last do
  a[i], b[i], c[i] = {}, {}, {}
  for j = 0, last do
    a[i][j] = i + j + 0.0
    b[i][j] = i - j + 0.0
  end
end
for i = 0, last do
  local rowOfA, rowOfC = a[i], c[i]
  for j = 0, last do
    local sum = 0.0
    for k = 0, last do sum = sum + rowOfA[k] * b[k][j] end
    rowOfC[j] = sum
  end
end
local sum = 0.0
for i = 0, last do sum = sum + c[i][last - i] end
return sum % 10007
