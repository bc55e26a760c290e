import fs from 'node:fs'

/** The names of the model and its limits come before the large tables. */
const HEAD_BYTES = 1024 * 1024
const SIZES = [1, 1, 2, 2, 4, 4, 4, 1, 0, 0, 8, 8, 8] as const
const [UINT32, STRING, ARRAY, UINT64] = [4, 8, 9, 10]

/** The longest context that a model file was made for; undefined when its head doesn't tell. */
export function readContextLength(file: string): number | undefined {
  const head = Buffer.alloc(HEAD_BYTES)
  const handle = fs.openSync(file, 'r')
  let length: number
  try {
    length = fs.readSync(handle, head, 0, HEAD_BYTES, 0)
  } finally {
    fs.closeSync(handle)
  }
  try {
    return findContextLength(head.subarray(0, length))
  } catch {
    return undefined // It ends before the value, or is no such file.
  }
}

function findContextLength(head: Buffer): number | undefined {
  if (head.toString('latin1', 0, 4) !== 'GGUF') return undefined
  let at = 24 // after the version and the numbers of tensors and of entries
  const readLength = () => {
    const value = Number(head.readBigUInt64LE(at))
    at += 8
    return value
  }
  const readText = () => {
    const length = readLength()
    at += length
    return head.toString('utf8', at - length, at)
  }
  const readType = () => {
    at += 4
    return head.readUInt32LE(at - 4)
  }
  const skip = (type: number) => {
    if (type === STRING) readText()
    else at += SIZES[type] || Number.POSITIVE_INFINITY
  }
  for (let entries = Number(head.readBigUInt64LE(16)); entries > 0; entries--) {
    const key = readText()
    const type = readType()
    if (key.endsWith('.context_length')) {
      if (type === UINT32) return head.readUInt32LE(at)
      return type === UINT64 ? Number(head.readBigUInt64LE(at)) : undefined
    }
    if (type !== ARRAY) skip(type)
    else {
      const itemType = readType()
      const items = readLength()
      // A broken file can claim more items than anybody could count; texts run into its end.
      if (itemType !== STRING) at += items * (SIZES[itemType] || Number.POSITIVE_INFINITY)
      else for (let left = items; left > 0; left--) readText()
    }
  }
  return undefined
}
