import { isRecord } from '@marnu/maker-shared/records'
import { appSession } from '../../stores/appSession'
import { LocalPreference } from '../../stores/LocalPreference'
import { Store } from '../../ui/Store'
import { resolveWindowEntry } from '../boot/windowEntry'
import { fitsInto, type Size } from '../sessionSplitGeometry'
import { migrateFlatPaneLayout } from './flatPanes'
import {
  MOST_PANES,
  newPane,
  type PaneSide,
  type PaneTree,
  panesOf,
  placePane,
  readPaneTree,
  swapPanes,
  withFraction,
  withoutPane,
  withSession,
} from './paneTree'

export interface PaneState {
  readonly root: PaneTree | null
  /** The pane that was used last: what is typed or opened goes there. */
  readonly inUseKey: string
}

export type AddBlockReason = 'itself' | 'too-many' | 'no-room'

const NO_PANES: PaneState = { root: null, inUseKey: '' }

/** The sessions that this window shows side by side. */
export class SessionPaneStore extends Store<PaneState> {
  readonly #keep: (state: PaneState) => void
  /** What the window can give to conversations. */
  #room: Size = { width: Number.POSITIVE_INFINITY, height: Number.POSITIVE_INFINITY }

  constructor(kept: PaneState = NO_PANES, keep: (state: PaneState) => void = () => {}) {
    super(kept)
    this.#keep = keep
  }

  readonly setRoom = (room: Size): void => {
    this.#room = room
  }

  /** The session comes into view: where it stands already, else in the pane in use. */
  readonly show = (sessionId: string): void => this.#change(withShown(this.getSnapshot(), sessionId))

  readonly use = (inUseKey: string): void => {
    if (inUseKey !== this.getSnapshot().inUseKey) this.#change({ ...this.getSnapshot(), inUseKey })
  }

  /** Places a session beside another one, at its right when there is room. False when it can't be. */
  readonly addSession = (sessionId: string, anchorId: string, side?: PaneSide): boolean => {
    const placed = this.#place(sessionId, anchorId, side)
    if (typeof placed === 'string') return false
    this.#change(placed)
    return true
  }

  readonly getAddBlockReason = (sessionId: string, anchorId: string, side?: PaneSide): AddBlockReason | undefined => {
    const placed = this.#place(sessionId, anchorId, side)
    return typeof placed === 'string' ? placed : undefined
  }

  /** Answers the session that is in use afterwards, or undefined when this one was alone or isn't shown. */
  readonly close = (sessionId: string): string | undefined => {
    const { root, inUseKey } = this.getSnapshot()
    const panes = panesOf(root)
    const place = panes.findIndex((pane) => pane.sessionId === sessionId)
    const closed = panes[place]
    const rest = root && closed && withoutPane(root, closed.key)
    if (!rest) return undefined
    const next = panes.find(({ key }) => key === inUseKey && key !== closed.key) ?? panes[place + 1] ?? panes[place - 1]
    this.#change({ root: rest, inUseKey: next?.key ?? '' })
    return next?.sessionId
  }

  /** The pane goes on with another session, whether it is in use or not. */
  readonly replaceSession = (key: string, sessionId: string): void => {
    const { root, inUseKey } = this.getSnapshot()
    if (root) this.#change({ root: withSession(root, key, sessionId), inUseKey })
  }

  readonly closeOthers = (key: string): void => {
    const pane = panesOf(this.getSnapshot().root).find((one) => one.key === key)
    if (pane) this.#change({ root: pane, inUseKey: key })
  }

  readonly resize = (splitKey: string, fraction: number): void => {
    const { root, inUseKey } = this.getSnapshot()
    if (root) this.#change({ root: withFraction(root, splitKey, fraction), inUseKey })
  }

  readonly swap = (keyA: string, keyB: string): void => {
    const { root, inUseKey } = this.getSnapshot()
    const panes = panesOf(root)
    const [a, b] = [keyA, keyB].map((key) => panes.find((pane) => pane.key === key))
    if (root && a && b) this.#change({ root: swapPanes(root, a, b), inUseKey })
  }

  #place(sessionId: string, anchorId: string, side?: PaneSide): PaneState | AddBlockReason {
    const { root } = withShown(this.getSnapshot(), anchorId)
    const panes = panesOf(root)
    const anchor = panes.find((pane) => pane.sessionId === anchorId)
    if (!root || !anchor || sessionId === anchorId) return 'itself'
    const moved = panes.find((pane) => pane.sessionId === sessionId)
    if (!moved && panes.length >= MOST_PANES) return 'too-many'
    const pane = moved ?? newPane(root, sessionId)
    const trees = (side ? [side] : (['right', 'bottom'] as const)).map((at) => placePane(root, pane, anchor.key, at))
    const fitting = trees.find((tree) => fitsInto(tree, this.#room))
    return fitting ? { root: fitting, inUseKey: pane.key } : 'no-room'
  }

  #change(state: PaneState): void {
    this.replace(state)
    this.#keep(state)
  }
}

/** The panes once this session is the open one. */
export function withShown(state: PaneState, sessionId: string): PaneState {
  const { root, inUseKey } = state
  const panes = panesOf(root)
  const shown = panes.find((pane) => pane.sessionId === sessionId)
  if (shown) return shown.key === inUseKey ? state : { root, inUseKey: shown.key }
  const inUse = panes.find(({ key }) => key === inUseKey) ?? panes[0]
  if (!root || !inUse) {
    const pane = newPane(null, sessionId)
    return { root: pane, inUseKey: pane.key }
  }
  return { root: withSession(root, inUse.key, sessionId), inUseKey: inUse.key }
}

const byOwner = new Map<string, SessionPaneStore>()

/** The panes of the current owner. Only the main window keeps them: the others were opened for one session. */
export function sessionPanes(): SessionPaneStore {
  const owner = appSession.getSnapshot().dataOwnerId ?? 'signed-out'
  const panes = byOwner.get(owner) ?? createPanes(owner)
  byOwner.set(owner, panes)
  return panes
}

function createPanes(owner: string): SessionPaneStore {
  if (resolveWindowEntry(window.location.href).windowKind !== 'main') return new SessionPaneStore()
  const kept = new LocalPreference(`marnu.panes.${owner}`, parsePanes, { followOtherWindows: false })
  return new SessionPaneStore(kept.getSnapshot(), (state) => kept.set(state.root?.type === 'split' ? state : NO_PANES))
}

export function parsePanes(stored: unknown): PaneState {
  if (!isRecord(stored)) return NO_PANES
  const root = readPaneTree(stored.root) ?? migrateFlatPaneLayout(stored)
  const panes = panesOf(root)
  if (panes.length < 2) return NO_PANES
  return { root, inUseKey: (panes.find(({ key }) => key === stored.inUseKey) ?? panes[0])?.key ?? '' }
}
