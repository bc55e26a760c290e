import { LocalPreference } from '../stores/LocalPreference'
import { Store } from '../ui/Store'
import { resolveWindowEntry } from './boot/windowEntry'

interface FrameState {
  readonly isSidebarShown: boolean
  /** In a small window the sidebar lies over the content and leaves when it has done its work. */
  readonly isSidebarOver: boolean
  readonly sidebarWidth: number
  readonly rightSidebarOpen: boolean
  /** It covers the conversation until the user goes elsewhere. */
  readonly isRightSidebarWide: boolean
}

interface KeptState extends Pick<FrameState, 'sidebarWidth' | 'rightSidebarOpen'> {
  readonly sidebarCollapsed: boolean
}

export const SIDEBAR_WIDTH = { min: 200, standard: 248, max: 400 } as const

/** Which sides of the frame are open. Each window goes its own way; the last change is where the next one starts. */
class FrameStateStore extends Store<FrameState> {
  readonly #kept: LocalPreference<KeptState>
  /** A window that was opened for one session begins with that session alone. */
  readonly #isSessionWindow = resolveWindowEntry(window.location.href).windowKind === 'secondary'

  constructor() {
    const kept = new LocalPreference('marnu.frame', parseKeptState, { followOtherWindows: false })
    const { sidebarCollapsed, ...state } = kept.getSnapshot()
    super({ ...state, isSidebarShown: !sidebarCollapsed, isSidebarOver: false, isRightSidebarWide: false })
    this.#kept = kept
    const smallWindow = window.matchMedia('(max-width: 719px)')
    const fit = () => {
      const isWanted = !this.#isSessionWindow && !kept.getSnapshot().sidebarCollapsed
      this.#change({ isSidebarOver: smallWindow.matches, isSidebarShown: isWanted && !smallWindow.matches })
    }
    fit()
    smallWindow.addEventListener('change', fit)
  }

  readonly toggleSidebar = (): void => {
    const { isSidebarShown, isSidebarOver } = this.getSnapshot()
    this.#change({ isSidebarShown: !isSidebarShown })
    if (!isSidebarOver && !this.#isSessionWindow) this.#keep({ sidebarCollapsed: isSidebarShown })
  }

  readonly hideSidebarOver = (): void => {
    if (this.getSnapshot().isSidebarOver) this.#change({ isSidebarShown: false })
  }

  readonly setSidebarWidth = (width: number): void => this.#keep({ sidebarWidth: limitWidth(width) })

  readonly toggleRightSidebar = (): void => {
    this.widenRightSidebar(false)
    this.#keep({ rightSidebarOpen: !this.getSnapshot().rightSidebarOpen })
  }

  readonly widenRightSidebar = (isRightSidebarWide: boolean): void => this.#change({ isRightSidebarWide })

  readonly openRightSidebar = (): void => this.#keep({ rightSidebarOpen: true })

  #keep(change: Partial<KeptState>): void {
    this.#kept.set({ ...this.#kept.getSnapshot(), ...change })
    const { sidebarCollapsed: _, ...state } = this.#kept.getSnapshot()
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
    sidebarWidth: typeof kept.sidebarWidth === 'number' ? limitWidth(kept.sidebarWidth) : SIDEBAR_WIDTH.standard,
    rightSidebarOpen: kept.rightSidebarOpen === true,
  }
}

function limitWidth(width: number): number {
  return Math.round(Math.min(SIDEBAR_WIDTH.max, Math.max(SIDEBAR_WIDTH.min, width)))
}
