/*
 * Draws the sessions as a tree of foldable groups and carries out what the user does with its
 * lines. The rows pass through useSessionGroups, which yields the groups, and toTreeItems, which
 * flattens them into one list of headings, sessions and lines for showing more or beginning a
 * session. Nearly everything works on that flat list: drawing, heights, moving, the order handed
 * to archiving, and the keys. Clicks, menus and shortcuts lead to the same few functions, so a
 * change in one of those reaches all three. Renaming, the marked sessions and the groups shown
 * whole are kept as state here, whereas folding and the row fields come from stores.
 */
import { projectKeyComparisonKey } from '@marnu/maker-shared/projectKeys'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { Archive, ChevronsDownUp, ChevronsUpDown } from 'lucide-react'
import { type RefObject, useMemo, useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import { CursorList, type CursorListHandle } from '../../common/list/CursorList'
import { ROW_HEIGHT } from '../../common/list/useRowsInSight'
import { usesMouse } from '../../common/mouseUse'
import { TitleField } from '../../common/TitleField'
import { showFailure } from '../../common/tellFailure'
import { SESSION_KEYS } from '../../common/viewKeys'
import { sessionActivity } from '../../stores/sessions/sessionActivity'
import { sessionList } from '../../stores/sessions/sessionList'
import { useText } from '../../texts'
import type { MenuEntry } from '../../ui/Menu'
import { useStore } from '../../ui/useStore'
import { useOpenBeside } from '../panes/useOpenBeside'
import { moveTo, neighboursOf } from './arrangeGroups'
import { arrangement } from './arrangement'
import { ChosenSessions } from './ChosenSessions'
import { foldedGroups, foldGroup } from './foldedGroups'
import { GroupHeading, phaseOfGroup } from './GroupHeading'
import { beginSession, pinProject, projectMenu } from './groupMenu'
import type { SessionGroup } from './groupSessions'
import { ListNotice, NoSessions } from './ListNotice'
import { archiveMany, deleteMany } from './manySessions'
import { identityOf, projectNameOf } from './projectNameOf'
import { type RowAction, SessionItem } from './SessionItem'
import { SUMMARY_CARD_HEIGHT, SummaryCard } from './SummaryCard'
import { manyMenu, sessionMenu } from './sessionMenu'
import { sidebarView } from './sidebarView'
import { type TreeItem, toTreeItems } from './treeItems'
import { useChosenSessions } from './useChosenSessions'
import { useOpenSessionId } from './useOpenSessionId'
import { useSessionActions } from './useSessionActions'
import { useRowAge } from './useSessionAge'
import { useSessionGroups } from './useSessionGroups'
import { useTreeDrag } from './useTreeDrag'
import { usualAgent } from './usualAgent'

/** With some air above, which sets the folders apart. */
const GROUP_LINE = 38

interface SessionTreeProps {
  /**
   * Owned by the parent, which focuses the list from outside; here it gets the focus back after
   * renaming.
   */
  readonly list: RefObject<CursorListHandle | null>
  readonly rows: readonly SessionRow[]
}

/** The sessions by folder. */
export function SessionTree({ list, rows: newestFirst }: SessionTreeProps) {
  const t = useText()
  const navigate = useNavigate()
  const [isPointed, setPointed] = useState(false)
  const phases = useStore(sessionActivity)
  // Either the key of a project's heading or the id of a session. The key of a session line is its
  // session id, so one state serves both, and at most one title is edited at a time.
  const [renamingKey, setRenamingKey] = useState<string | null>(null)
  // A field that moves with its row would lose the focus.
  const isHeld = isPointed || renamingKey !== null
  // `rows` is what marking and the project menus work on. `newestFirst` remains the full input,
  // needed for the ages, the usual agent and for telling an empty list from a hidden one.
  const { rows, groups, tagsOf, isFiltered, computerOf } = useSessionGroups(newestFirst, phases, isHeld)
  const { rowFields, tagFilter } = useStore(sidebarView())
  const hasTags = tagFilter.length > 0
  const openId = useOpenSessionId()
  const folded = useStore(foldedGroups())
  const [wholeGroups, setWholeGroups] = useState<readonly string[]>([])
  const ageOf = useRowAge(newestFirst)
  const commonAgent = useMemo(() => usualAgent(newestFirst), [newestFirst])
  const actions = useSessionActions()
  const openBeside = useOpenBeside()
  const { keys: chosenKeys, onChange: choose, chosen, clear } = useChosenSessions(rows)

  const showsSummaries = rowFields.includes('summary')
  const items = useMemo(() => {
    // The time is read only when one of the dependencies changes; the mere passing of time does
    // not rebuild the items.
    const view = { foldedGroups: folded, wholeGroups, openId, phases, nowMs: Date.now(), isFiltered, showsSummaries }
    return toTreeItems(groups, view)
  }, [groups, folded, wholeGroups, openId, phases, isFiltered, showsSummaries])
  const dragProps = useTreeDrag(items)

  // A function, so that the order is worked out when an action needs it. Headings and other lines
  // fall out: heading, a, b, more gives [a, b].
  const place = () => ({ navigate, order: items.flatMap((item) => (item.kind === 'session' ? [item.key] : [])) })
  const archive = (row: SessionRow) => actions.archive(row, place().order)
  const latestArchive = useRef(archive)
  // Renewed at each render. The memoized row actions below can thus stay the same array and still
  // archive with the present order of the items.
  latestArchive.current = archive
  const rowActions = useMemo(
    (): readonly RowAction[] => [
      { label: t('sessionList.archive'), icon: <Archive size={14} />, run: (row) => void latestArchive.current(row) },
    ],
    [t],
  )
  const many = {
    // The marks are cleared only after a truthy answer; otherwise they stay, and the user can go
    // on with the same choice.
    archive: async () => (await archiveMany(chosen, place())) && clear(),
    remove: async () => (await deleteMany(sessionList, chosen, place())) && clear(),
  }
  // A line outside the choice is meant by itself, even while others are marked, and a single
  // marked one gets the ordinary menu.
  const isOneOfMany = (item: TreeItem) => chosen.length > 1 && chosenKeys.has(item.key)
  const pin = (row: SessionRow) => actions.pin(row, !row.pinnedAt)
  // Switches between the whole group and the shortened one: a key that is listed is taken out, any
  // other is added.
  const showWhole = ({ key }: SessionGroup) =>
    setWholeGroups((whole) => (whole.includes(key) ? whole.filter((other) => other !== key) : [...whole, key]))
  // Gives the move itself, or undefined where there is no neighbour on that side. For the first of
  // [a, b, c], -1 leads to index -1 and so to nothing, while 1 leads to b. Nothing is moved until
  // the returned function is called.
  const moveOf = (item: TreeItem) => (by: -1 | 1) => {
    const neighbours = neighboursOf(items, item)
    const next = neighbours[neighbours.findIndex(({ key }) => key === item.key) + by]
    return next && (() => moveTo(items, item, next))
  }

  // What a click does, and also what the fold and more entries of the menu and the arrow keys
  // call. A session is the last case, and opening one gives up the marks.
  const open = (item: TreeItem) => {
    if (item.kind === 'group') return foldGroup(item.key, !item.isFolded)
    if (item.kind === 'more') return showWhole(item.group)
    if (item.kind === 'begin') return beginSession(item.group, navigate)
    clear()
    actions.open(item.key)
  }

  const menu = (item: TreeItem): readonly MenuEntry[] => {
    if (item.kind === 'more' || item.kind === 'begin') return [{ label: labelOf(item), onSelect: () => open(item) }]
    if (item.kind === 'group') {
      const fold = {
        label: t(item.isFolded ? 'sessionList.unfold' : 'sessionList.fold'),
        icon: item.isFolded ? <ChevronsUpDown size={14} /> : <ChevronsDownUp size={14} />,
        onSelect: () => open(item),
      }
      // Other kinds of groups can be folded but have no project to rename, move or begin a session
      // in.
      if (item.group.kind !== 'project') return [fold]
      const context = {
        navigate,
        place,
        // Looked up when asked for, and in the rows instead of the items, so that sessions behind
        // a fold count as well.
        sessions: () => rows.filter((row) => isIn(item.group, row)),
        rename: () => setRenamingKey(item.key),
        move: moveOf(item),
      }
      return [fold, ...projectMenu(item.group, context)]
    }
    // Only sessions get this far, as the other kinds have returned above.
    if (isOneOfMany(item)) {
      return manyMenu(chosen, { archive: () => void many.archive(), remove: () => void many.remove() })
    }
    const { row } = item
    return sessionMenu(row, {
      isOpen: row.id === openId,
      rename: () => setRenamingKey(row.id),
      pin: () => pin(row),
      move: moveOf(item),
      openBeside: () => openBeside(row.id),
      archive: () => void archive(row),
    })
  }

  const labelOf = (item: TreeItem & { kind: 'more' | 'begin' }) => {
    if (item.kind === 'begin') return t('arrangement.project.newSession')
    // A count of 0 means that nothing is hidden any more, so the same line then offers to shorten
    // the group again.
    return item.hiddenCount ? t('sessionList.showMore', { count: item.hiddenCount }) : t('sessionList.showFewer')
  }

  // The text field disappears with the focus in it. Handing the focus to the list keeps the keys
  // working from there.
  const endRenaming = () => {
    setRenamingKey(null)
    list.current?.focus()
  }

  // Two kinds of emptiness: here there are no sessions at all, below there are some but nothing of
  // them is shown. The notice then depends on whether a filter is on, and whether it is one by
  // tags.
  if (!items.length && !newestFirst.length) return <NoSessions />
  if (!items.length) {
    return (
      <ListNotice
        title={t(!isFiltered ? 'arrangement.allHidden' : hasTags ? 'arrangement.noneTagged' : 'devices.list.none')}
        text={t(
          !isFiltered ? 'arrangement.allHiddenText' : hasTags ? 'arrangement.noneTaggedText' : 'devices.list.noneText',
        )}
      />
    )
  }
  return (
    <>
      <CursorList
        ref={list}
        role="tree"
        label={t('sidebar.sessions')}
        items={items}
        startKey={openId}
        heightOf={heightOf}
        onOpen={open}
        onDoubleClick={(item) => item.kind === 'session' && setRenamingKey(item.key)}
        onPointerInside={setPointed}
        menu={menu}
        choice={{ keys: chosenKeys, isChoosable: ({ kind }) => kind === 'session', onChange: choose }}
        keys={(item, moveCursor) =>
          // What was marked with the mouse is meant, too.
          (!usesMouse() || chosen.length > 0) && {
            ...(chosen.length > 0 && { Escape: clear }),
            // On a heading nothing else is meant.
            ...(chosen.length > 0 &&
              (chosenKeys.has(item.key) || item.kind !== 'session') && {
                // Stands here so that it also works with the mouse, where the keys of the single
                // line are left out. On an unmarked session it is missing, as there the key means
                // that one line. Where keysOf adds its own entry for the same key, the later one
                // wins and again takes all the marked sessions if the line is among them.
                [SESSION_KEYS.remove.key]: () => void many.archive(),
              }),
            ...(!usesMouse() && keysOf(item, moveCursor)),
          }
        }
        rowProps={(item) => ({
          ...dragProps(item),
          role: 'treeitem',
          'aria-level': item.kind === 'group' ? 1 : 2,
          'aria-selected': chosen.length ? chosenKeys.has(item.key) : item.key === openId,
          'data-chosen': chosenKeys.has(item.key) || undefined,
          'data-kind': item.kind,
          'data-holds-open': holdsOpen(item, openId) || undefined,
          ...(item.kind === 'group' && { 'aria-expanded': !item.isFolded }),
        })}
      >
        {(item) => {
          if (item.kind === 'more' || item.kind === 'begin') return labelOf(item)
          if (item.kind === 'group') {
            if (item.key !== renamingKey) {
              // An unfolded group passes false, since its sessions show their own phases below it.
              return <GroupHeading group={item.group} phase={item.isFolded && phaseOfGroup(item.group, phases)} />
            }
            return (
              <TitleField
                title={item.group.name}
                label={t('arrangement.project.newName')}
                onDone={(name) => {
                  // Closes the field before the name is saved, so it is gone even if saving fails.
                  // A null name, like an unchanged one, saves nothing.
                  endRenaming()
                  if (name !== null && name !== item.group.name) {
                    arrangement.nameProject(item.key, name).catch(showFailure)
                  }
                }}
              />
            )
          }
          const { row } = item
          if (row.id === renamingKey) {
            return (
              <TitleField
                title={row.title ?? ''}
                onDone={(title) => {
                  endRenaming()
                  // Unlike for a project, an unchanged title is passed on as well; only null is
                  // held back.
                  if (title !== null) void actions.rename(row, title)
                }}
              />
            )
          }
          const computer = computerOf?.(row.id)
          // A line leaves out what its surroundings already tell: the computer if the group has
          // one, the folder inside a project. The agent appears even with its field switched off
          // when it differs from the usual one.
          const line = (
            <SessionItem
              row={row}
              // What it did last says nothing of now.
              phase={computer?.isOnline === false ? undefined : phases[row.id]}
              computer={item.group.computer ? undefined : computer?.name}
              age={rowFields.includes('time') ? ageOf(row) : ''}
              isAgentShown={rowFields.includes('agent') || row.agentKind !== commonAgent}
              folder={item.group.kind !== 'project' && rowFields.includes('folder') ? projectNameOf(row) : undefined}
              tags={tagsOf.get(row.id)}
              fields={rowFields}
              actions={rowActions}
            />
          )
          // The card is wrapped around the same line, so a session looks alike with and without
          // its summary.
          return item.hasSummary ? <SummaryCard row={row}>{line}</SummaryCard> : line
        }}
      </CursorList>
      <ChosenSessions
        count={chosen.length}
        onArchive={() => void many.archive()}
        onDelete={() => void many.remove()}
        onClear={clear}
      />
    </>
  )

  function keysOf(item: TreeItem, moveCursor: (key: string | undefined) => void): Readonly<Record<string, () => void>> {
    // An index here, not the function of the same name in the component.
    const place = items.indexOf(item)
    return {
      // On an unfolded heading this folds it; anywhere else the cursor goes to the heading of the
      // group.
      ArrowLeft: () => (isUnfolded(item) ? open(item) : moveCursor(item.group.key)),
      ArrowRight: () => {
        if (item.kind !== 'group') return
        // The first press unfolds and a second one steps to the line below. On a session the key
        // does nothing.
        if (item.isFolded) open(item)
        else moveCursor(items[place + 1]?.key)
      },
      // At the end of its neighbours there is no move, and the key has no effect.
      [SESSION_KEYS.moveUp.key]: () => moveOf(item)(-1)?.(),
      [SESSION_KEYS.moveDown.key]: () => moveOf(item)(1)?.(),
      ...(item.kind === 'group' &&
        item.group.kind === 'project' && {
          [SESSION_KEYS.rename.key]: () => setRenamingKey(item.key),
          [SESSION_KEYS.pin.key]: () => pinProject(item.group),
        }),
      ...(item.kind === 'session' && {
        [SESSION_KEYS.rename.key]: () => setRenamingKey(item.key),
        [SESSION_KEYS.openBeside.key]: () => openBeside(item.key),
        [SESSION_KEYS.pin.key]: () => {
          // The session goes to another place, the cursor stays.
          moveCursor((items[place + 1] ?? items[place - 1])?.key)
          pin(item.row)
        },
        // A marked line stands for all the marked ones, an unmarked line only for itself.
        [SESSION_KEYS.remove.key]: () => void (chosenKeys.has(item.key) ? many.archive() : archive(item.row)),
      }),
    }
  }
}

/**
 * Asks the same `hasSummary` that decides about the card when a line is drawn. If only one of the
 * two changes, the space no longer fits the content.
 */
function heightOf(item: TreeItem): number {
  if (item.kind === 'group') return GROUP_LINE
  return item.kind === 'session' && item.hasSummary ? SUMMARY_CARD_HEIGHT : ROW_HEIGHT
}

const isUnfolded = (item: TreeItem) => item.kind === 'group' && !item.isFolded

/**
 * A folded group stands in for the open session inside it, so the user still sees where it is.
 * Once unfolded, the line of the session is marked itself.
 */
function holdsOpen(item: TreeItem, openId: string | null): boolean {
  if (item.kind === 'group') return item.isFolded && item.group.sessions.some(({ id }) => id === openId)
  return item.key === openId
}

/**
 * Both sides are brought to the form for comparison, as keys of the same project may be written
 * differently. Sessions outside a project workspace belong to none.
 */
function isIn({ key }: SessionGroup, row: SessionRow): boolean {
  return row.workspaceKind === 'project' && identityOf(row) === projectKeyComparisonKey(key)
}
