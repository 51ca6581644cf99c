local last = 2000000
local isComposite = {}
for i = 1, last do isComposite[i] = false end
local count = 0
for i = 2, last do
  if not isComposite[i] then
    count = count + 1
    for j = i + i, last, i do isComposite[j] = true end
  end
end
return count
