import { LocalPreference } from '../stores/LocalPreference'
import { Store } from '../ui/Store'
import { resolveWindowEntry } from './boot/windowEntry'

interface FrameState {
  readonly isSidebarShown: boolean
  /** In a small window, or beside the rail, the sidebar lies over the content and leaves when it has done its work. */
  readonly isSidebarOver: boolean
  /** A strip of symbols stands where the sidebar would be. */
  readonly isRailShown: boolean
  readonly sidebarWidth: number
  readonly rightSidebarOpen: boolean
  /** It covers the conversation until the user goes elsewhere. */
  readonly isRightSidebarWide: boolean
}

interface KeptState extends Pick<FrameState, 'sidebarWidth' | 'rightSidebarOpen'> {
  readonly sidebarCollapsed: boolean
  readonly sidebarNarrow: boolean
}

export const SIDEBAR_WIDTH = { min: 200, standard: 248, max: 400 } as const
export const RAIL_WIDTH = 48
/** Whoever pulls its edge past the middle wants the other one. */
const NARROW_BELOW = (RAIL_WIDTH + SIDEBAR_WIDTH.min) / 2

/** Which sides of the frame are open. Each window goes its own way; the last change is where the next one starts. */
class FrameStateStore extends Store<FrameState> {
  readonly #kept: LocalPreference<KeptState>
  /** A window that was opened for one session begins with that session alone. */
  readonly #isSessionWindow = resolveWindowEntry(window.location.href).windowKind === 'secondary'
  readonly #smallWindow = window.matchMedia('(max-width: 719px)')

  constructor() {
    const kept = new LocalPreference('marnu.frame', parseKeptState, { followOtherWindows: false })
    const { sidebarCollapsed: _, sidebarNarrow: __, ...state } = kept.getSnapshot()
    const sides = { isSidebarShown: false, isSidebarOver: false, isRailShown: false }
    super({ ...state, ...sides, isRightSidebarWide: false })
    this.#kept = kept
    this.#fit()
    this.#smallWindow.addEventListener('change', this.#fit)
  }

  readonly toggleSidebar = (): void => {
    const { isSidebarShown, isSidebarOver } = this.getSnapshot()
    this.#change({ isSidebarShown: !isSidebarShown })
    if (!isSidebarOver && !this.#isSessionWindow) this.#keep({ sidebarCollapsed: isSidebarShown })
  }

  readonly hideSidebarOver = (): void => {
    if (this.getSnapshot().isSidebarOver) this.#change({ isSidebarShown: false })
  }

  readonly setSidebarWidth = (width: number): void => {
    const isNarrow = !this.#isSessionWindow && width < NARROW_BELOW
    if (!this.#isSessionWindow) this.narrowSidebar(isNarrow)
    // The rail has its own width, and the sidebar comes back as it was.
    if (!isNarrow) this.#keep({ sidebarWidth: limitWidth(width) })
  }

  readonly narrowSidebar = (sidebarNarrow: boolean): void => {
    if (sidebarNarrow === this.#kept.getSnapshot().sidebarNarrow) return
    this.#keep({ sidebarNarrow })
    this.#fit()
  }

  readonly toggleRightSidebar = (): void => {
    this.widenRightSidebar(false)
    this.#keep({ rightSidebarOpen: !this.getSnapshot().rightSidebarOpen })
  }

  readonly widenRightSidebar = (isRightSidebarWide: boolean): void => this.#change({ isRightSidebarWide })

  readonly openRightSidebar = (): void => this.#keep({ rightSidebarOpen: true })

  readonly #fit = (): void => {
    const { sidebarCollapsed, sidebarNarrow } = this.#kept.getSnapshot()
    const isSmall = this.#smallWindow.matches
    const isRailShown = sidebarNarrow && !isSmall && !this.#isSessionWindow
    const isSidebarOver = isSmall || isRailShown
    const isSidebarShown = !this.#isSessionWindow && !sidebarCollapsed && !isSidebarOver
    this.#change({ isSidebarOver, isSidebarShown, isRailShown })
  }

  #keep(change: Partial<KeptState>): void {
    this.#kept.set({ ...this.#kept.getSnapshot(), ...change })
    const { sidebarCollapsed: _, sidebarNarrow: __, ...state } = this.#kept.getSnapshot()
    this.#change(state)
  }

  #change(change: Partial<FrameState>): void {
    this.replace({ ...this.getSnapshot(), ...change })
  }
}

export const frameState = new FrameStateStore()

function parseKeptState(stored: unknown): KeptState {
  const kept = (stored ?? {}) as Partial<Record<keyof KeptState, unknown>>
  return {
    sidebarCollapsed: kept.sidebarCollapsed === true,
    sidebarNarrow: kept.sidebarNarrow === true,
    sidebarWidth: typeof kept.sidebarWidth === 'number' ? limitWidth(kept.sidebarWidth) : SIDEBAR_WIDTH.standard,
    rightSidebarOpen: kept.rightSidebarOpen === true,
  }
}

function limitWidth(width: number): number {
  return Math.round(Math.min(SIDEBAR_WIDTH.max, Math.max(SIDEBAR_WIDTH.min, width)))
}
