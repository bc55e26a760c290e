/** Whether something stands inside more than `limit` others. It never calls itself, so no tree is too deep for it. */
export function isDeeperThan(root: object, limit: number): boolean {
  let level: readonly object[] = [root]
  for (let depth = 0; level.length; depth++) {
    if (depth > limit) return true
    level = level.flatMap((node) => ('children' in node ? Array.from(node.children as ArrayLike<object>) : []))
  }
  return false
}
