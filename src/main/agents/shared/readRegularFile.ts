import fs from 'node:fs'

/** The text of a file that a repository may have brought along. It throws at a link to a device, which never ends. */
export function readRegularFile(file: string): string {
  if (!fs.statSync(file).isFile()) throw new Error(`this is no file: ${file}`)
  return fs.readFileSync(file, 'utf8')
}
