import { useMemo, useState } from 'react'
import { filesOpenAtFirst } from './model/listRows'
import type { ReviewFile, ReviewSection } from './model/reviewSections'

/** Which files show their lines: those that the user has opened, and at first as many as keep the overview. */
export function useOpenFiles(sections: readonly ReviewSection[], view: string) {
  const [chosen, setChosen] = useState<{ readonly view: string; readonly files: ReadonlyMap<string, boolean> }>({
    view,
    files: new Map(),
  })
  const files = chosen.view === view ? chosen.files : NONE
  const atFirst = useMemo(() => filesOpenAtFirst(sections), [sections])
  const isOpen = useMemo(() => (file: ReviewFile) => files.get(file.key) ?? atFirst.has(file.key), [files, atFirst])
  const set = (keys: readonly string[], isOpenNow: boolean) =>
    setChosen({ view, files: new Map([...files, ...keys.map((key) => [key, isOpenNow] as const)]) })
  return { isOpen, set }
}

const NONE: ReadonlyMap<string, boolean> = new Map()
