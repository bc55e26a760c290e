import type { FileHandle } from 'node:fs/promises'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { readUpTo } from '../../foundation/requests'

export interface SourceFile {
  readonly size: number
  /** Fails once the file is another one than at the beginning: a mixture of both would be worth nothing. */
  read(offset: number, length: number): Promise<Uint8Array>
  close(): Promise<void>
}

/** An open file that is to arrive as it is now. */
export async function createSourceFile(file: FileHandle): Promise<SourceFile> {
  const before = await file.stat({ bigint: true })
  return {
    size: Number(before.size),
    async read(offset, length) {
      const bytes = await readUpTo(file, length, offset)
      const { size, mtimeNs } = await file.stat({ bigint: true })
      if (size !== before.size || mtimeNs !== before.mtimeNs || bytes.length !== length) {
        throwIpcError('SOURCE_CHANGED', 'the file was changed on its way')
      }
      return bytes
    },
    close: () => file.close(),
  }
}
