/**
 * Whether a name fits a pattern of "*" and "?".
 * A star that once fits never has to be tried at an earlier place, so the time hardly grows with their number.
 */
export function matchesWildcards(name: string, pattern: string): boolean {
  let [at, next] = [0, 0]
  let [star, retry] = [-1, 0]
  while (at < name.length) {
    if (pattern[next] === '*') {
      star = next++
      retry = at
    } else if (pattern[next] === '?' || pattern[next] === name[at]) {
      next++
      at++
    } else if (star < 0) return false
    else {
      next = star + 1
      at = ++retry
    }
  }
  while (pattern[next] === '*') next++
  return next === pattern.length
}
