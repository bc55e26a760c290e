import type { PastSession } from '@marnu/maker-shared/channels'
import { baseName } from '@marnu/maker-shared/paths'
import { useVirtualizer } from '@tanstack/react-virtual'
import { Check, ChevronRight, Minus } from 'lucide-react'
import { type KeyboardEvent, type RefObject, useId, useMemo, useState } from 'react'
import { AGENT_NAMES } from '../../common/agentNames'
import { currentLocale, useText } from '../../texts'
import styles from './import.module.css'
import { type CandidateGroup, canBeImported } from './importCandidates'

const ROW_HEIGHT = 30
const PAGE_ROWS = 10

interface Row {
  readonly key: string
  readonly level: 1 | 2
  /** Of a project. */
  readonly group?: CandidateGroup
  readonly session?: PastSession
  /** What is chosen together with this row. */
  readonly keys: readonly string[]
}

export interface ConversationTreeProps {
  readonly ref: RefObject<HTMLDivElement | null>
  readonly groups: readonly CandidateGroup[]
  readonly chosen: ReadonlySet<string>
  readonly onChoose: (keys: readonly string[], isChosen: boolean) => void
  readonly onOpen: (sessionId: string) => void
}

/** A list of any length that has the focus as a whole: the arrows move a cursor, and the space bar chooses. */
export function ConversationTree({ ref: list, groups, chosen, onChoose, onOpen }: ConversationTreeProps) {
  const t = useText()
  const id = useId()
  const [folded, setFolded] = useState<ReadonlySet<string>>(new Set())
  const [cursorKey, setCursorKey] = useState<string>()
  const rows = useMemo(() => listRows(groups, folded), [groups, folded])
  const place = Math.max(
    0,
    rows.findIndex(({ key }) => key === cursorKey),
  )
  const cursor = rows[place]
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => list.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 10,
  })

  const moveTo = (index: number) => {
    const next = Math.min(rows.length - 1, Math.max(0, index))
    setCursorKey(rows[next]?.key)
    virtualizer.scrollToIndex(next)
  }
  const fold = ({ group }: Row, isFolded: boolean) => {
    if (!group) return
    const others = [...folded].filter((key) => key !== group.key)
    setFolded(new Set(isFolded ? [...others, group.key] : others))
  }
  const choose = ({ keys }: Row) => onChoose(keys, !keys.every((key) => chosen.has(key)))
  /** What is here already is opened, everything else is chosen. */
  const act = (row: Row) => {
    const { session } = row
    if (session?.sessionId && !canBeImported(session)) onOpen(session.sessionId)
    else choose(row)
  }

  const onKeyDown = (event: KeyboardEvent) => {
    if (!cursor || event.altKey || event.ctrlKey || event.metaKey) return
    const isFolded = cursor.group !== undefined && folded.has(cursor.group.key)
    const keys: Readonly<Record<string, () => void>> = {
      ArrowDown: () => moveTo(place + 1),
      ArrowUp: () => moveTo(place - 1),
      PageDown: () => moveTo(place + PAGE_ROWS),
      PageUp: () => moveTo(place - PAGE_ROWS),
      Home: () => moveTo(0),
      End: () => moveTo(rows.length - 1),
      ArrowRight: () => (isFolded ? fold(cursor, false) : cursor.group && moveTo(place + 1)),
      ArrowLeft: () =>
        cursor.level === 2
          ? moveTo(rows.findLastIndex(({ level }, index) => index < place && level === 1))
          : fold(cursor, true),
      ' ': () => choose(cursor),
      Enter: () => (cursor.session?.sessionId ? onOpen(cursor.session.sessionId) : choose(cursor)),
    }
    const handle = keys[event.key]
    if (!handle) return
    event.preventDefault()
    handle()
  }

  const stateOf = ({ keys }: Row) => {
    const count = keys.filter((key) => chosen.has(key)).length
    if (!keys.length) return undefined
    return count === keys.length ? true : count ? 'mixed' : false
  }

  return (
    <div
      ref={list}
      role="tree"
      aria-multiselectable
      tabIndex={0}
      aria-label={t('settings.sessionImport.list')}
      aria-activedescendant={cursor && `${id}${place}`}
      className={styles.tree}
      onKeyDown={onKeyDown}
    >
      <div role="presentation" className={styles.sheet} style={{ height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ index, start }) => {
          const row = rows[index]
          if (!row) return null
          const { key, level, group } = row
          const state = stateOf(row)
          return (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the tree has the focus and handles the keys.
            // biome-ignore lint/a11y/useFocusableInteractive: the same.
            <div
              key={key}
              id={`${id}${index}`}
              role="treeitem"
              aria-level={level}
              aria-checked={state}
              aria-selected={false}
              aria-expanded={group && !folded.has(group.key)}
              data-cursor={index === place || undefined}
              className={styles.row}
              style={{ transform: `translateY(${start}px)`, height: ROW_HEIGHT }}
              onClick={() => {
                setCursorKey(key)
                act(row)
              }}
            >
              <CheckMark state={state} />
              {group ? (
                <ProjectRow
                  group={group}
                  onFold={() => {
                    setCursorKey(key)
                    fold(row, !folded.has(group.key))
                  }}
                />
              ) : (
                row.session && <SessionRow session={row.session} />
              )}
            </div>
          )
        })}
      </div>
    </div>
  )
}

function listRows(groups: readonly CandidateGroup[], folded: ReadonlySet<string>): readonly Row[] {
  return groups.flatMap((group) => {
    const isProject = group.type === 'project'
    const sessions = group.items.map(
      (session): Row => ({
        key: session.key,
        level: isProject ? 2 : 1,
        session,
        keys: canBeImported(session) ? [session.key] : [],
      }),
    )
    if (!isProject) return sessions
    const head: Row = { key: group.key, level: 1, group, keys: sessions.flatMap(({ keys }) => keys) }
    return folded.has(group.key) ? [head] : [head, ...sessions]
  })
}

function CheckMark({ state }: { readonly state: boolean | 'mixed' | undefined }) {
  return (
    <span className={styles.check} data-state={state === undefined ? 'none' : String(state)}>
      {state === true && <Check size={12} strokeWidth={3} />}
      {state === 'mixed' && <Minus size={12} strokeWidth={3} />}
    </span>
  )
}

function ProjectRow({ group, onFold }: { readonly group: CandidateGroup; readonly onFold: () => void }) {
  return (
    <>
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the arrow keys do the same. */}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the line itself says whether it is open. */}
      <span
        className={styles.chevron}
        onClick={(event) => {
          event.stopPropagation()
          onFold()
        }}
      >
        <ChevronRight size={14} />
      </span>
      <span className={styles.project}>{baseName(group.key)}</span>
      <span className={styles.folder}>{group.key}</span>
      <span className={styles.trailing}>{group.items.length}</span>
    </>
  )
}

function SessionRow({ session }: { readonly session: PastSession }) {
  const t = useText()
  const { title, agent, updatedAt, sessionId, hasNews } = session
  const date = new Date(updatedAt).toLocaleDateString(currentLocale(), { dateStyle: 'medium' })
  return (
    <>
      <span className={styles.name}>{title}</span>
      {sessionId && (
        <span className={styles.state}>{t(`settings.sessionImport.${hasNews ? 'news' : 'imported'}`)}</span>
      )}
      <span className={styles.trailing}>
        {AGENT_NAMES[agent]} · {date}
      </span>
    </>
  )
}
