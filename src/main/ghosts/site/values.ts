import { mkdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import { errorCode } from '@marnu/host-files/errorCode'
import { isGhostKey } from '@marnu/maker-shared/ghosts/identity'
import { isRecord, type JsonRecord, parseJson, parseJsonRecord } from '@marnu/maker-shared/records'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { MAX_VALUES_BYTES } from './limits'

export type GhostValues = ReturnType<typeof createGhostValues>

export class GhostValuesError extends Error {
  constructor(
    readonly code: 'INVALID_VALUE' | 'TOO_LARGE',
    message: string,
  ) {
    super(message)
  }
}

/** What plug-ins keep for themselves: one object each, as a file in the folder of their owner. */
export function createGhostValues(ownerDir: string) {
  const inTurn = createKeyedQueue()
  const listeners = new Set<(ghostKey: string) => void>()
  const fileOf = (ghostKey: string) => {
    if (!isGhostKey(ghostKey)) throw new Error('not the key of a plug-in')
    return path.join(ownerDir, 'ghost-kv', `${ghostKey}.json`)
  }

  return {
    /** Fails for a file that can't be read: what a plug-in has kept isn't gone because of that. */
    async read(ghostKey: string): Promise<JsonRecord> {
      const text = await readFile(fileOf(ghostKey), 'utf8').catch((error) => {
        if (errorCode(error) === 'ENOENT') return '{}'
        throw error
      })
      const values = parseJsonRecord(text)
      if (!values) throw new Error(`the values of ${ghostKey} can't be read`)
      return values
    },
    /** Replaces all of them. */
    async write(ghostKey: string, values: unknown): Promise<void> {
      const file = fileOf(ghostKey)
      const text = serializeGhostValues(values)
      await inTurn(ghostKey, async () => {
        await mkdir(path.dirname(file), { recursive: true, mode: 0o700 })
        await replaceFileDurably(file, text)
      })
      for (const listener of listeners) listener(ghostKey)
    },
    onChanged(listener: (ghostKey: string) => void): () => void {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}

function serializeGhostValues(values: unknown): string {
  if (!isRecord(values)) throw new GhostValuesError('INVALID_VALUE', 'KV 值必须是 JSON object')
  const text = JSON.stringify(values)
  if (Buffer.byteLength(text) > MAX_VALUES_BYTES) {
    throw new GhostValuesError('TOO_LARGE', `KV 序列化后超过 ${MAX_VALUES_BYTES} 字节上限`)
  }
  return text
}

/** The values in the body of a request; null where that was too long. */
export function parseGhostValues(body: Uint8Array | null): unknown {
  if (!body) throw new GhostValuesError('TOO_LARGE', 'body 流超限')
  return parseJson(Buffer.from(body).toString('utf8'))
}
