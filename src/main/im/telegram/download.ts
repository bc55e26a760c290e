import { setTimeout as wait } from 'node:timers/promises'
import { readBoundedBytes } from '../../foundation/boundedText'
import { errorText } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import { stageFiles } from '../files'
import type { ImHost } from '../types'
import { type NamedFile, type TelegramApi, TelegramApiError } from './api'

const MAX_INBOUND_BYTES = 20 * 1024 * 1024
const DOWNLOAD_MS = 60_000
const TRIES = 4
const PAUSE_MS = 2000

interface FileSource extends Pick<ImHost, 'files' | 'log'> {
  readonly call: <T>(method: string, params: object) => Promise<T>
  readonly fetch: TelegramApi['file']
  readonly signal: AbortSignal
}

/** What can't be had is named, with the reason. */
export function download(source: FileSource, sent: readonly NamedFile[]) {
  return stageFiles(
    sent.map((file) => ({
      name: file.file_name,
      async stage() {
        const buffer = await fetchFile(source, file)
        const { file_name: fileName, mime_type: mimeType } = file
        return source.files.stage({ fileName, buffer, ...(mimeType && { mimeType }) })
      },
    })),
  )
}

/** Tries again, unless Telegram says no. */
async function fetchFile(source: FileSource, { file_id, file_size = 0 }: NamedFile): Promise<Uint8Array> {
  const { call, fetch, signal, log } = source
  if (file_size > MAX_INBOUND_BYTES) throw new Error('larger than 20 MB, which Telegram gives to no bot')
  const tooLarge = new Error('it is too large')
  for (let attempt = 1; ; attempt++) {
    try {
      const { file_path } = await call<{ readonly file_path?: string }>('getFile', { file_id })
      const limited = AbortSignal.any([signal, timeLimit(DOWNLOAD_MS)])
      const response = file_path === undefined ? undefined : await fetch(file_path, limited)
      if (!response?.ok) throw new Error('Telegram no longer has it')
      return await readBoundedBytes(response, MAX_INBOUND_BYTES, () => tooLarge)
    } catch (error) {
      const isRefused = error === tooLarge || (error instanceof TelegramApiError && error.errorCode < 500)
      if (isRefused || attempt === TRIES || signal.aborted) throw error
      log.info('a file is fetched again', { attempt, error: errorText(error) })
      await wait(attempt * PAUSE_MS, undefined, { signal })
    }
  }
}
