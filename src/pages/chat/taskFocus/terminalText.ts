// biome-ignore lint/suspicious/noControlCharactersInRegex: that is what terminals are told with
const CODES = /\u001b(?:\[[0-?]*[ -/]*[@-~]|\][^\u0007\u001b]*(?:\u0007|\u001b\\)?|[@-Z\\-_])/g

/** What a terminal would show in the end: without colours, and of a line that was written over only the last. */
export function withoutTerminalCodes(text: string): string {
  const plain = text.replace(CODES, '')
  return plain.includes('\r') ? plain.split('\n').map(lastWritten).join('\n') : plain
}

function lastWritten(line: string): string {
  let end = line.length
  while (line[end - 1] === '\r') end--
  return line.slice(line.lastIndexOf('\r', end - 1) + 1, end)
}
