import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'

/** What the cloud knows this installation by. It says nothing of the computer, and is made when it is first needed. */
export function createDeviceId(userDataDir: string): () => string {
  const file = path.join(userDataDir, 'device-id')
  let known: string | undefined
  const read = () => {
    const text = readAtomicFileSync(file)?.trim() ?? ''
    if (/^[0-9a-f-]{36}$/.test(text)) return text
    const made = randomUUID()
    try {
      atomicWriteFileSync(file, made)
    } catch {
      // On a full disk it is good for this run: no sign-in can be kept there either.
    }
    return made
  }
  return () => {
    known ??= read()
    return known
  }
}
