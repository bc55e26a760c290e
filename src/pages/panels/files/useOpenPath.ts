import { useCallback, useEffect, useRef, useState } from 'react'
import type { OpenFile } from './body/OpenFile'
import type { PendingSwitch } from './body/SwitchQuestion'
import type { FileVisit } from './body/TextFile'
import { memoryOf, remember } from './panelMemory'
import { isWithin } from './paths'

/** Which file is open. One with changes is asked before another takes its place. */
export function useOpenPath(sessionId: string) {
  const [openPath, setOpenPath] = useState(() => memoryOf(sessionId).openPath ?? null)
  const [visit, setVisit] = useState<FileVisit | null>(null)
  const [question, setQuestion] = useState<PendingSwitch | null>(null)
  const file = useRef<OpenFile | null>(null)
  useEffect(() => remember(sessionId, { openPath: openPath ?? undefined }), [sessionId, openPath])

  const maySwitch = (to: string | null): Promise<boolean> => {
    const current = file.current
    if (to === null || to === openPath || !current?.getSnapshot().isModified) return Promise.resolve(true)
    return new Promise((resolve) => {
      const answer = (mayGoAhead: boolean) => {
        setQuestion(null)
        resolve(mayGoAhead)
      }
      setQuestion({ file: current, target: to, answer })
    })
  }
  const show = (relPath: string | null) => {
    if (relPath === null) file.current = null
    setOpenPath(relPath)
  }
  return {
    openPath,
    visit,
    question,
    onOpened: useCallback((opened: OpenFile) => {
      file.current = opened
    }, []),
    async open(relPath: string, next: FileVisit): Promise<boolean> {
      if (!(await maySwitch(relPath))) return false
      show(relPath)
      setVisit(next)
      return true
    },
    keepUnsaved: async () => file.current?.keep(),
    /** What isn't saved is kept, and comes back with the file. */
    close: () => show(null),
    moved(from: string, to: string) {
      if (!openPath || !isWithin(openPath, from)) return
      file.current?.release()
      show(to + openPath.slice(from.length))
    },
  }
}
