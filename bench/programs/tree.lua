local Node = {}
Node.__index = Node

function Node.new(key) return setmetatable({key = key}, Node) end

function Node:add(newKey)
  if newKey < self.key then
    if not self.left then
      self.left = Node.new(newKey)
    else
      self.left:add(newKey)
    end
  elseif newKey > self.key then
    if not self.right then
      self.right = Node.new(newKey)
    else
      self.right:add(newKey)
    end
  end
end

function Node:count()
  local result = 1
  if self.left then result = result + self.left:count() end
  if self.right then result = result + self.right:count() end
  return result
end

local root = Node.new(5000)
local number, sum = 1, 0
for i = 1, 50000 do
  number = (number * 7919 + 12345) % 100003
  root:add(number)
end
for i = 1, 20 do sum = (sum + root:count()) % 10007 end
return sum
