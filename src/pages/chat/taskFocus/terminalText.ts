// biome-ignore lint/suspicious/noControlCharactersInRegex: that is what terminals are told with
const CODES = /\u001b(?:\[[0-?]*[ -/]*[@-~]|\][^\u0007\u001b]*(?:\u0007|\u001b\\)?|[@-Z\\-_])/g

/** What a terminal would show in the end: without colours, and of a line that was written over only the last. */
export function withoutTerminalCodes(text: string): string {
  return text
    .replace(CODES, '')
    .replace(/\r+\n/g, '\n')
    .replace(/[^\n]*\r(?=[^\n])/g, '')
}
