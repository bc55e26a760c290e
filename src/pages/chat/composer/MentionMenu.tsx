import { File, Folder, FolderSearch } from 'lucide-react'
import { type Ref, useEffect, useImperativeHandle, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { classNames } from '../../ui/classNames'
import { notices } from '../../ui/notices'
import type { Mention } from './editor/commands'
import { createFileFinder, toMention } from './fileMatches'
import styles from './MentionMenu.module.css'

export interface MentionMenuHandle {
  /** True when the menu has dealt with the key. */
  handleKey(key: string): boolean
}

interface MentionMenuProps {
  readonly ref: Ref<MentionMenuHandle>
  readonly id: string
  /** The line under the mark, for the text that keeps the focus. */
  readonly onMarked: (optionId: string | undefined) => void
  readonly query: string
  readonly workingDir: string
  readonly onChoose: (mention: Mention) => void
  readonly onDismiss: () => void
}

/** For the menu at its full height, below the header of the window. */
const ROOM = 300

/** The files of the session's folder that fit what stands behind the at-sign; any other can be looked for. */
export function MentionMenu({ ref, id, query, workingDir, onMarked, onChoose, onDismiss }: MentionMenuProps) {
  const t = useText()
  const files = useFiles(workingDir)
  const find = useMemo(() => createFileFinder(files), [files])
  const matches = useMemo(() => find(query), [find, query])
  const [marked, setMarked] = useState({ query, index: 0 })
  const count = matches.length + 1
  const index = marked.query === query ? Math.min(marked.index, count - 1) : 0

  const lookFor = async () => {
    try {
      const picked = await hostBridge.dialog.showOpenResource(workingDir ? { defaultPath: workingDir } : {})
      if (picked.path === null) return onDismiss()
      const isInside = workingDir !== '' && picked.path.startsWith(`${workingDir}/`)
      const path = isInside ? picked.path.slice(workingDir.length + 1) : picked.path
      onChoose(toMention(picked.kind === 'directory' ? `${path}/` : path))
    } catch (failure) {
      notices.error(describeFailure(failure))
    }
  }
  const choose = (place: number) => {
    const match = matches[place]
    if (match) onChoose(match)
    else void lookFor()
  }

  useImperativeHandle(ref, () => ({
    handleKey: (key) => {
      if (key === 'ArrowDown' || key === 'ArrowUp') {
        setMarked({ query, index: (index + (key === 'ArrowDown' ? 1 : count - 1)) % count })
      } else if (key === 'Enter' || key === 'Tab') {
        // A word that fits no file is a word: Enter sends it.
        if (!matches.length && query) return false
        choose(index)
      } else if (key === 'Escape') onDismiss()
      else return false
      return true
    },
  }))

  const isShown = matches.length > 0 || !query
  const menu = useRef<HTMLDivElement>(null)
  const [isBelow, setBelow] = useState(false)
  useLayoutEffect(() => {
    const text = isShown && menu.current?.offsetParent?.getBoundingClientRect()
    if (text) setBelow(text.top < ROOM && text.top < window.innerHeight - text.bottom)
  }, [isShown])

  const optionId = (place: number) => `${id}-${place}`
  const markedId = isShown ? optionId(index) : undefined
  const latest = useRef(onMarked)
  latest.current = onMarked
  // Another file under the same mark is told, too.
  const markedPath = matches[index]?.path
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    latest.current(markedId)
    return () => latest.current(undefined)
  }, [markedId, markedPath])

  if (!isShown) return null
  return (
    <div
      ref={menu}
      id={id}
      role="listbox"
      aria-label={t('composer.mention.label')}
      className={classNames(styles.menu, isBelow && styles.below)}
    >
      {matches.map((match, place) => (
        <Row
          key={match.path}
          id={optionId(place)}
          isMarked={place === index}
          onMark={() => setMarked({ query, index: place })}
          onChoose={() => choose(place)}
        >
          {match.kind === 'dir' ? <Folder size={14} /> : <File size={14} />}
          <span className={styles.name}>{match.label}</span>
          <span className={styles.path}>{match.path.slice(0, -match.label.length)}</span>
        </Row>
      ))}
      <Row
        id={optionId(matches.length)}
        isMarked={index === matches.length}
        onMark={() => setMarked({ query, index: matches.length })}
        onChoose={() => choose(matches.length)}
      >
        <FolderSearch size={14} />
        <span className={styles.name}>{t('composer.mention.other')}</span>
      </Row>
    </div>
  )
}

interface RowProps {
  readonly id: string
  readonly isMarked: boolean
  readonly onMark: () => void
  readonly onChoose: () => void
  readonly children: React.ReactNode
}

function Row({ id, isMarked, onMark, onChoose, children }: RowProps) {
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/useFocusableInteractive: the text has the focus and the keys.
    <div
      ref={(row) => {
        if (isMarked) row?.scrollIntoView({ block: 'nearest' })
      }}
      id={id}
      role="option"
      aria-selected={isMarked}
      className={classNames(styles.row, isMarked && styles.marked)}
      onPointerMove={isMarked ? undefined : onMark}
      // The text keeps its focus.
      onMouseDown={(event) => event.preventDefault()}
      onClick={onChoose}
    >
      {children}
    </div>
  )
}

const known = new Map<string, readonly string[]>()

/** Those from the last time until the folder has been read again. */
function useFiles(workingDir: string): readonly string[] {
  const [files, setFiles] = useState(known.get(workingDir) ?? [])
  useEffect(() => {
    if (!workingDir) return setFiles([])
    let isCurrent = true
    setFiles(known.get(workingDir) ?? [])
    hostBridge.fileBrowser.listAllFiles({ workdir: workingDir }).then(
      (listing) => {
        known.clear()
        known.set(workingDir, listing.files)
        if (isCurrent) setFiles(listing.files)
      },
      // Without the list a file can still be looked for.
      () => undefined,
    )
    return () => {
      isCurrent = false
    }
  }, [workingDir])
  return files
}
