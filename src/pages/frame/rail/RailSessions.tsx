/*
 * Draws the rail's sessions button and up to two panels beside it: the groups that hold sessions,
 * then the sessions of one group. The flyout state decides which panels exist. A resting pointer
 * opens them without touching the focus, while a click or a key calls them, and a called panel
 * takes the focus into its list. Opening a group leads to the second panel, opening a session
 * closes both.
 */
import { MessagesSquare } from 'lucide-react'
import {
  type FocusEvent,
  type KeyboardEvent,
  type PointerEvent,
  type RefObject,
  useEffect,
  useMemo,
  useRef,
} from 'react'
import { CursorList, type CursorListHandle } from '../../common/list/CursorList'
import { sessionActivity } from '../../stores/sessions/sessionActivity'
import { sessionList } from '../../stores/sessions/sessionList'
import { useText } from '../../texts'
import { useStore } from '../../ui/useStore'
import { useSessionNews } from '../NewsDot'
import { GroupHeading, phaseOfGroup } from '../sidebar/GroupHeading'
import type { SessionGroup } from '../sidebar/groupSessions'
import { SessionItem } from '../sidebar/SessionItem'
import { sidebarView } from '../sidebar/sidebarView'
import { useOpenSessionId } from '../sidebar/useOpenSessionId'
import { useSessionActions } from '../sidebar/useSessionActions'
import { useRowAge } from '../sidebar/useSessionAge'
import { useSessionGroups } from '../sidebar/useSessionGroups'
import { usualAgent } from '../sidebar/usualAgent'
import { NavRailButton } from './NavRailButton'
import { RailFlyoutPanel } from './RailFlyoutPanel'
import { useFlyouts } from './useFlyouts'

/** The projects in a panel beside the rail, and beside that the sessions of one. */
export function RailSessions() {
  const t = useText()
  const { rows } = useStore(sessionList)
  const phases = useStore(sessionActivity)
  const { flyouts, open, close, stay, openSoon, closeSoon } = useFlyouts()
  const [first, second] = flyouts
  const { groups: all } = useSessionGroups(rows, phases, flyouts.length > 0)
  // Groups without sessions drop out here, and when none is left the component renders nothing,
  // not even its button.
  const groups = useMemo(() => all.filter(({ sessions }) => sessions.length), [all])
  const button = useRef<HTMLButtonElement>(null)
  const groupList = useRef<CursorListHandle>(null)
  const openId = useOpenSessionId()
  const { open: openSession } = useSessionActions()

  const { news, nameWithNews } = useSessionNews()
  // The focus returns to the button before the panels go, as removing a focused row would drop it
  // to the body. With hasPanel the button is rendered without a tooltip around it, so its parent
  // is the span that holds the panels, too. A focus outside that span stays where it is.
  const leave = () => {
    if (button.current?.parentElement?.contains(document.activeElement)) button.current.focus()
    close()
  }
  // The order matters: the focus moves to the first panel while the second still exists, so it
  // passes between two elements within the span and onBlur closes nothing.
  const backToGroups = () => {
    groupList.current?.focus()
    close(2)
  }
  // Opening level 1 also drops a second panel. A panel that the pointer opened becomes a called
  // one here.
  const show = () => {
    // When the panel is still closed, its list does not exist yet and the focus call below does
    // nothing; useFocusWhenCalled then does it after mounting. When the panel was called before,
    // that effect does not run again, so the direct call is needed.
    if (button.current) open(1, 'groups', button.current)
    // It can be open already.
    groupList.current?.focus()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'ArrowRight') show()
    // Without an open panel Escape is left alone, for whatever else listens to it.
    if (event.key !== 'Escape' || !first) return
    event.preventDefault()
    close()
  }
  const onBlur = ({ currentTarget, relatedTarget }: FocusEvent) => {
    // No related target, as when the whole window loses the focus, leaves the panels open. A press
    // outside the span is handled by useFlyouts.
    if (relatedTarget instanceof Node && !currentTarget.contains(relatedTarget)) close()
  }
  // Looked up anew with each render, so the second panel follows changes in the list. If its group
  // is gone, the panel is not drawn although its flyout is still in the state.
  const group = groups.find(({ key }) => key === second?.key)
  if (!groups.length) return null
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only notes that the focus leaves what it holds.
    <span data-rail-owner onBlur={onBlur}>
      <NavRailButton
        ref={button}
        icon={<MessagesSquare size={18} />}
        label={nameWithNews(t('sidebar.sessions'))}
        news={news}
        hasPanel
        aria-expanded={first !== undefined}
        onClick={first?.isCalled ? leave : show}
        onKeyDown={onKeyDown}
        onPointerEnter={({ currentTarget }) => openSoon(1, 'groups', currentTarget)}
        onPointerLeave={closeSoon}
      />
      {first && (
        <RailFlyoutPanel level={1} anchorRight={first.right} anchorTop={first.top} onEnter={stay} onLeave={closeSoon}>
          <Groups
            list={groupList}
            groups={groups}
            isCalled={first.isCalled}
            phaseOf={(one) => phaseOfGroup(one, phases)}
            isCurrent={({ key, sessions }) => (second ? key === second.key : sessions.some(({ id }) => id === openId))}
            onOpen={({ key }) => {
              // The list hands over the group and not its element, but the second panel needs a
              // row to be placed beside. CSS.escape keeps quotes or backslashes in a key from
              // breaking the selector.
              const row = document.querySelector(`[data-rail-panel] [data-key="${CSS.escape(key)}"]`)
              if (row) open(2, key, row)
            }}
            onPoint={({ key }, row) => openSoon(2, key, row)}
            onLeave={leave}
          />
        </RailFlyoutPanel>
      )}
      {second && group && (
        <RailFlyoutPanel level={2} anchorRight={second.right} anchorTop={second.top} onEnter={stay} onLeave={closeSoon}>
          <Sessions
            key={group.key}
            group={group}
            isCalled={second.isCalled}
            onOpen={(id) => {
              // Closing comes first, so a focus that the opening may set is not taken back to the
              // button.
              leave()
              openSession(id)
            }}
            onLeave={backToGroups}
          />
        </RailFlyoutPanel>
      )}
    </span>
  )
}

/**
 * Runs after mounting and when isCalled turns from false to true. A panel opened by the pointer
 * leaves the focus where the user is working.
 */
function useFocusWhenCalled(list: RefObject<CursorListHandle | null>, isCalled: boolean): void {
  useEffect(() => {
    if (isCalled) list.current?.focus()
  }, [list, isCalled])
}

interface GroupsProps {
  readonly list: RefObject<CursorListHandle | null>
  readonly groups: readonly SessionGroup[]
  readonly isCalled: boolean
  readonly phaseOf: (group: SessionGroup) => ReturnType<typeof phaseOfGroup>
  /**
   * With a second panel open this is the group it shows, otherwise the one that holds the open
   * session. It also decides where the cursor starts.
   */
  readonly isCurrent: (group: SessionGroup) => boolean
  readonly onOpen: (group: SessionGroup) => void
  readonly onPoint: (group: SessionGroup, row: Element) => void
  readonly onLeave: () => void
}

function Groups({ list, groups, isCalled, phaseOf, isCurrent, onOpen, onPoint, onLeave }: GroupsProps) {
  const t = useText()
  useFocusWhenCalled(list, isCalled)
  return (
    <CursorList
      ref={list}
      role="listbox"
      label={t('sidebar.sessions')}
      items={groups}
      startKey={groups.find(isCurrent)?.key}
      nameOf={({ name }) => name}
      onOpen={onOpen}
      keys={(group) => ({ ArrowRight: () => onOpen(group), ArrowLeft: onLeave, Escape: onLeave })}
      rowProps={(group) => ({
        role: 'option',
        'aria-selected': isCurrent(group),
        // Starts the short delay of openSoon. Entering the next row within it cancels the former
        // timer, so crossing five rows quickly opens only the panel of the last.
        onPointerEnter: ({ currentTarget }: PointerEvent) => onPoint(group, currentTarget),
      })}
    >
      {(group) => <GroupHeading group={group} phase={phaseOf(group)} />}
    </CursorList>
  )
}

interface SessionsProps {
  readonly group: SessionGroup
  readonly isCalled: boolean
  readonly onOpen: (sessionId: string) => void
  readonly onLeave: () => void
}

/**
 * The caller keys it by group, so another group mounts a new list, and the focus effect runs again
 * for it.
 */
function Sessions({ group, isCalled, onOpen, onLeave }: SessionsProps) {
  const t = useText()
  const list = useRef<CursorListHandle>(null)
  useFocusWhenCalled(list, isCalled)
  const phases = useStore(sessionActivity)
  const { rowFields } = useStore(sidebarView())
  const openId = useOpenSessionId()
  const { sessions } = group
  const ageOf = useRowAge(sessions)
  // Rows with this agent leave it out unless the chosen row fields include it, so the others stand
  // out.
  const commonAgent = useMemo(() => usualAgent(sessions), [sessions])
  const items = useMemo(() => sessions.map((row) => ({ key: row.id, row })), [sessions])
  return (
    <CursorList
      ref={list}
      role="listbox"
      label={group.name || t('sidebar.sessions')}
      items={items}
      startKey={openId}
      nameOf={({ row }) => row.title ?? ''}
      onOpen={({ key }) => onOpen(key)}
      keys={() => ({ ArrowLeft: onLeave, Escape: onLeave })}
      rowProps={({ key }) => ({ role: 'option', 'aria-selected': key === openId })}
    >
      {({ row }) => (
        <SessionItem
          row={row}
          phase={phases[row.id]}
          age={rowFields.includes('time') ? ageOf(row) : ''}
          isAgentShown={rowFields.includes('agent') || row.agentKind !== commonAgent}
          fields={rowFields}
          actions={NO_ACTIONS}
        />
      )}
    </CursorList>
  )
}

/**
 * One shared array keeps the prop identical between renders.
 */
const NO_ACTIONS = [] as const
