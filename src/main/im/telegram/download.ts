/*
 * Turns the files of a message into entries that fetch nothing until their stage method runs.
 * Staging asks Telegram for the file's path, reads the bytes under a size limit and hands them to
 * the host's file store. The connection is looked up at that moment, so an entry may outlive the
 * one it was made under.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { readBoundedBytes } from '../../foundation/boundedText'
import { errorText } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import type { ImHost, SentFile } from '../types'
import { filesOf, type NamedFile, TelegramApiError, type TelegramMessage } from './api'
import type { Outgoing } from './outgoing'

const MAX_INBOUND_BYTES = 20 * 1024 * 1024
const DOWNLOAD_MS = 60_000
const TRIES = 4
const PAUSE_MS = 2000

type FileSource = Pick<ImHost, 'files' | 'log'> & Pick<Outgoing, 'call' | 'connection'>

/** What came with a message. It can be fetched later, too, as long as Telegram has it. */
export const sentFilesOf = (source: FileSource, message: TelegramMessage): readonly SentFile[] =>
  filesOf(message).map((file) => {
    const { file_name: fileName, mime_type: mimeType } = file
    return {
      ...{ name: fileName, isPicture: mimeType?.startsWith('image/') ?? false },
      async stage() {
        const buffer = await fetchFile(source, file)
        return source.files.stage({ fileName, buffer, ...(mimeType && { mimeType }) })
      },
    }
  })

/** Tries again, unless Telegram says no. */
async function fetchFile(source: FileSource, { file_id, file_size = 0 }: NamedFile): Promise<Uint8Array> {
  const { call, log } = source
  const { api, signal } = source.connection()
  // This stands before the loop, so a file of known excess size costs no request. A missing size
  // counts as 0 and passes; the bounded read below then holds the limit.
  if (file_size > MAX_INBOUND_BYTES) throw new Error('larger than 20 MB, which Telegram gives to no bot')
  // One shared instance, so that the catch can recognise it by identity.
  const tooLarge = new Error('it is too large')
  for (let attempt = 1; ; attempt++) {
    try {
      const { file_path } = await call<{ readonly file_path?: string }>('getFile', { file_id })
      // Each attempt gets its own 60 seconds, while the connection's signal ends them all.
      const limited = AbortSignal.any([signal, timeLimit(DOWNLOAD_MS)])
      const response = file_path === undefined ? undefined : await api.file(file_path, limited)
      if (!response?.ok) throw new Error('Telegram no longer has it')
      return await readBoundedBytes(response, MAX_INBOUND_BYTES, () => tooLarge)
    } catch (error) {
      const isRefused = error === tooLarge || (error instanceof TelegramApiError && error.errorCode < 500)
      if (isRefused || attempt === TRIES || signal.aborted) throw error
      log.info('a file is fetched again', { attempt, error: errorText(error) })
      // The pauses grow: 2, 4, then 6 seconds, and the fourth failure is thrown. An abort during a
      // pause rejects here and leaves the loop.
      await wait(attempt * PAUSE_MS, undefined, { signal })
    }
  }
}
