/*
 * Shows past conversations as a tree of projects and sessions in which rows can be chosen, folded
 * and opened. listRows flattens the groups into one list of rows, and CursorList draws it and
 * moves the cursor through it. The component itself keeps only what is folded; the chosen keys
 * belong to the parent, which gets changes through onChoose and passes the new set back. Each row
 * carries the keys it stands for, so projects and single sessions are chosen by the same code.
 */
import type { PastSession } from '@marnu/maker-shared/channels'
import { baseName } from '@marnu/maker-shared/paths'
import { Check, ChevronRight, Minus } from 'lucide-react'
import { type RefObject, useMemo, useState } from 'react'
import { AGENT_NAMES } from '../../common/agentNames'
import { CursorList, type CursorListHandle } from '../../common/list/CursorList'
import { currentLocale, useText } from '../../texts'
import styles from './import.module.css'
import { type CandidateGroup, canBeImported } from './importCandidates'

/**
 * Holds either a group or a session. A project's keys are those of its sessions that can be
 * imported, and a session that can't be has none.
 */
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
  readonly ref: RefObject<CursorListHandle | null>
  readonly groups: readonly CandidateGroup[]
  readonly chosen: ReadonlySet<string>
  readonly onChoose: (keys: readonly string[], isChosen: boolean) => void
  readonly onOpen: (sessionId: string) => void
}

/** The conversations by project. The space bar chooses. */
export function ConversationTree({ ref: list, groups, chosen, onChoose, onOpen }: ConversationTreeProps) {
  const t = useText()
  const [folded, setFolded] = useState<ReadonlySet<string>>(new Set())
  const rows = useMemo(() => listRows(groups, folded), [groups, folded])

  // Rows without a group are ignored, so callers need not check. The key is taken out first and
  // then added if wanted, so it never stands in the list twice.
  const fold = ({ group }: Row, isFolded: boolean) => {
    if (!group) return
    const others = [...folded].filter((key) => key !== group.key)
    setFolded(new Set(isFolded ? [...others, group.key] : others))
  }
  // Clears the row only if all its keys are chosen. With one of three chosen, every is false and
  // all three get chosen; the next time all three are cleared. Without keys, nothing changes for
  // the parent.
  const choose = ({ keys }: Row) => onChoose(keys, !keys.every((key) => chosen.has(key)))
  /** What is here already is opened, everything else is chosen. */
  const act = (row: Row, isByKey: boolean) => {
    const { session } = row
    // A session that is here and can still be imported does two things: by key it is opened, by
    // click it is chosen.
    if (session?.sessionId && (isByKey || !canBeImported(session))) onOpen(session.sessionId)
    else choose(row)
  }
  // Undefined means there is nothing to choose, which differs from false, nothing chosen yet. Of
  // three keys, none gives false, one or two give "mixed", three give true.
  const stateOf = ({ keys }: Row) => {
    const count = keys.filter((key) => chosen.has(key)).length
    if (!keys.length) return undefined
    return count === keys.length ? true : count ? 'mixed' : false
  }

  return (
    <div className={styles.tree}>
      <CursorList
        ref={list}
        role="tree"
        label={t('settings.sessionImport.list')}
        items={rows}
        onOpen={act}
        keys={(row, moveTo) => {
          const place = rows.indexOf(row)
          const isFolded = row.group !== undefined && folded.has(row.group.key)
          return {
            // An open project is directly followed by its first session in the list, so the next
            // place is the child. A folded one is only opened, and the cursor stays.
            ArrowRight: () => (isFolded ? fold(row, false) : row.group && moveTo(rows[place + 1]?.key)),
            ArrowLeft: () =>
              row.level === 2
                ? moveTo(rows.findLast(({ level }, index) => index < place && level === 1)?.key)
                : fold(row, true),
            ' ': () => choose(row),
          }
        }}
        rowProps={(row) => ({
          role: 'treeitem',
          'aria-level': row.level,
          'aria-checked': stateOf(row),
          'aria-selected': false,
          'aria-expanded': row.group && !folded.has(row.group.key),
        })}
      >
        {(row) => (
          <>
            <CheckMark state={stateOf(row)} />
            {row.group ? (
              <ProjectRow
                group={row.group}
                onFold={() => {
                  // The cursor goes to the project first; it might stand on a session that folding
                  // takes out of the list.
                  list.current?.moveTo(row.key)
                  fold(row, !folded.has(row.key))
                }}
              />
            ) : (
              row.session && <SessionRow session={row.session} />
            )}
          </>
        )}
      </CursorList>
    </div>
  )
}

/**
 * Only projects get a head and a second level; sessions of other groups stand on level 1 by
 * themselves.
 */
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
    // The keys are gathered before folding is looked at, so choosing a folded project still
    // chooses its hidden sessions.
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
          // Without this the click would bubble on to the row around it and count as a click on
          // the project as well.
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
  // A sessionId means the conversation is here already; hasNews then picks between the two labels.
  // Without one, no label is shown.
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
