import { useEffect, useState } from 'react'
import { hostBridge } from '../../host'

/** What a file holds before an agent may replace it. The text is missing where it can't be shown. */
export type FileBefore = { readonly exists: false } | { readonly exists: true; readonly text?: string }

const NONE: FileBefore = { exists: false }

/** Undefined as long as nobody knows. Without a path there is no file. */
export function useFileBefore(path: string | undefined): FileBefore | undefined {
  const [found, setFound] = useState<FileBefore>()
  useEffect(() => {
    if (path === undefined) return
    let isGone = false
    const tell = (file: FileBefore) => {
      if (!isGone) setFound(file)
    }
    hostBridge.readTextPreview({ filePath: path }).then(
      ({ success, data, reason }) => {
        if (success && data !== undefined) tell({ exists: true, text: data })
        else tell(reason === 'not_found' ? NONE : { exists: true })
      },
      () => tell({ exists: true }),
    )
    return () => {
      isGone = true
    }
  }, [path])
  return path === undefined ? NONE : found
}
