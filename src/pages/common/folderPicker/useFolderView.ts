import { type KeyboardEvent, useEffect, useRef, useState } from 'react'

interface ViewedFolder {
  readonly resolvedPath: string
  /** Null at the top. */
  readonly parent: string | null
}

interface FolderViewOptions {
  /** Where the view begins; without it in the home of the user there. */
  readonly start?: string | undefined
  /** Before another folder takes the place of the one that is shown. */
  readonly onArrive?: () => void
}

/** Looks through the folders of another computer, one at a time. */
export function useFolderView<Folder extends ViewedFolder>(
  find: (path: string) => Promise<Folder>,
  { start, onArrive }: FolderViewOptions = {},
) {
  const [shown, setShown] = useState<Folder>()
  const [typed, setTyped] = useState(start ?? '~')
  const [problem, setProblem] = useState<unknown>()
  const latest = useRef(0)

  /** The one that was asked for last is shown, whichever answer comes last. */
  const show = async (ask: () => Promise<Folder>) => {
    const number = ++latest.current
    try {
      const found = await ask()
      if (number !== latest.current) return
      onArrive?.()
      setShown(found)
      setTyped(found.resolvedPath)
      setProblem(undefined)
    } catch (failure) {
      if (number === latest.current) setProblem(failure)
    }
  }
  const open = (path: string) => {
    // Until that folder is here, the one before can't be taken for it.
    setTyped(path)
    void show(() => find(path))
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: only where the view begins.
  useEffect(() => {
    const goHome = () => find('~')
    // A folder that is gone leads home.
    void show(start ? () => find(start).catch(goHome) : goHome)
    return () => {
      latest.current++
    }
  }, [])
  const parent = shown?.parent
  return {
    ...{ shown, problem, show, open },
    isTyping: typed.trim() !== shown?.resolvedPath,
    /** The field with the path. */
    field: { value: typed, onValueChange: setTyped, onKeyDown: onEnter(() => open(typed.trim())) },
    /** The button that leads to the folder above. */
    up: { disabled: !parent, onClick: () => parent && open(parent) },
  }
}

export const onEnter = (act: () => void) => (event: KeyboardEvent) => {
  if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
  event.preventDefault()
  act()
}
