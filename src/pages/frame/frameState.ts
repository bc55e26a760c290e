import { LocalPreference } from '../stores/LocalPreference'

interface FrameState {
  readonly sidebarCollapsed: boolean
  readonly sidebarWidth: number
  readonly rightSidebarOpen: boolean
}

export const SIDEBAR_WIDTH = { min: 200, standard: 248, max: 400 } as const

/** Which sides of the frame are open. Each window goes its own way; the last change is where the next one starts. */
class FrameStateStore extends LocalPreference<FrameState> {
  constructor() {
    super('marnu.frame', parseFrameState, { followOtherWindows: false })
  }

  readonly toggleSidebar = (): void => {
    const state = this.getSnapshot()
    this.set({ ...state, sidebarCollapsed: !state.sidebarCollapsed })
  }

  readonly toggleRightSidebar = (): void => {
    const state = this.getSnapshot()
    this.set({ ...state, rightSidebarOpen: !state.rightSidebarOpen })
  }

  readonly setSidebarWidth = (width: number): void => {
    this.set({ ...this.getSnapshot(), sidebarWidth: limitWidth(width) })
  }
}

export const frameState = new FrameStateStore()

function parseFrameState(stored: unknown): FrameState {
  const { sidebarCollapsed, sidebarWidth, rightSidebarOpen } = (stored ?? {}) as Partial<
    Record<keyof FrameState, unknown>
  >
  return {
    sidebarCollapsed: sidebarCollapsed === true,
    sidebarWidth: typeof sidebarWidth === 'number' ? limitWidth(sidebarWidth) : SIDEBAR_WIDTH.standard,
    rightSidebarOpen: rightSidebarOpen === true,
  }
}

function limitWidth(width: number): number {
  return Math.round(Math.min(SIDEBAR_WIDTH.max, Math.max(SIDEBAR_WIDTH.min, width)))
}
