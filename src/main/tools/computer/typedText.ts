/**
 * Some programs drop the end of a typed text that has letters beyond ASCII. From the field before and after, this tells
 * what should stand there; nothing when all has come, or when nobody can tell.
 */
export function completeTyped(before: string, after: string, text: string): string | undefined {
  const length = after.length - before.length
  if (length <= 0 || length >= text.length) return undefined
  const part = text.slice(0, length)
  for (let at = after.indexOf(part); at >= 0; at = after.indexOf(part, at + 1)) {
    const [start, end] = [after.slice(0, at), after.slice(at + length)]
    if (start + end === before) return start + text + end
  }
  return undefined
}
