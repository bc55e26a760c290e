import { useEffect, useState } from 'react'
import { bridgeOf } from '../../host'

/** What a file holds before an agent may replace it. The text is missing where it can't be shown. */
export type FileBefore = { readonly exists: false } | { readonly exists: true; readonly text?: string }

/** Of more nobody would read each line that goes; that the file is replaced is said in any case. */
const MAX_CHARS = 100_000
const isReadable = (text: string) => text.length <= MAX_CHARS && !text.slice(0, 8000).includes('\0')

const NONE: FileBefore = { exists: false }

/** Undefined as long as nobody knows. Without a path there is no file. */
export function useFileBefore(sessionId: string | undefined, path: string | undefined): FileBefore | undefined {
  const [found, setFound] = useState<FileBefore>()
  useEffect(() => {
    if (path === undefined) return
    let isGone = false
    const tell = (file: FileBefore) => {
      if (!isGone) setFound(file)
    }
    bridgeOf(sessionId)
      .readTextPreview({ filePath: path })
      .then(
        ({ success, data, reason }) => {
          if (success && data !== undefined && isReadable(data)) tell({ exists: true, text: data })
          else if (success) tell({ exists: true })
          else tell(reason === 'not_found' ? NONE : { exists: true })
        },
        () => tell({ exists: true }),
      )
    return () => {
      isGone = true
    }
  }, [sessionId, path])
  return path === undefined ? NONE : found
}
