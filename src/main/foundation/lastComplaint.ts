/** Of the last lines that a program printed before it ended, the one that says why. */
export function lastComplaint(lines: readonly string[]): string {
  // An uncaught error is followed by the places in the code, and by the version of Node.
  const said = lines.map((line) => line.trim()).filter((line) => line && !/^(?:Node\.js v|at\s)/.test(line))
  return said.findLast((line) => /error/i.test(line)) ?? said.at(-1) ?? ''
}
