import fs from 'node:fs'

export interface Beginning {
  readonly text: string
  /** Of the whole file. */
  readonly size: number
}

/** The text of a file that a repository may have brought along. It throws at a link to a device or a pipe, which never end. */
export const readRegularFile = (file: string): string => readBeginning(file).text

/** As much of it as is wanted. */
export function readBeginning(file: string, maxBytes = Number.POSITIVE_INFINITY, flags = 0): Beginning {
  const { O_RDONLY, O_NONBLOCK = 0 } = fs.constants
  const handle = fs.openSync(file, O_RDONLY | O_NONBLOCK | flags)
  try {
    const stats = fs.fstatSync(handle)
    if (!stats.isFile()) throw new Error(`this is no file: ${file}`)
    const { size } = stats
    if (size <= maxBytes) return { text: fs.readFileSync(handle, 'utf8'), size }
    const bytes = Buffer.alloc(maxBytes)
    return { text: bytes.toString('utf8', 0, fs.readSync(handle, bytes, 0, maxBytes, 0)), size }
  } finally {
    fs.closeSync(handle)
  }
}
