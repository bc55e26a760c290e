/** Who sees this computer's screen, and who might. */
export interface DesktopHostState {
  /** This desktop can be shown. */
  readonly isAvailable: boolean
  /** The user lets devices see it. */
  readonly isEnabled: boolean
  readonly viewer: DesktopViewer | null
}

export interface DesktopViewer {
  readonly deviceId: string
  readonly name: string
  /** It moves the mouse and types, too. */
  readonly isControlling: boolean
}
