import type { RemoteDesktopCursor } from '@marnu/maker-shared/remoteDesktop/cursor'
import type { DesktopInput } from '@marnu/maker-shared/remoteDesktop/inputEvents'
import type { DesktopDisplay, DisplayMode } from '@marnu/maker-shared/remoteDesktop/requests'

/** A part of the shown screen that has changed, in its pixels. */
export interface ScreenPart {
  /** Counts the parts. */
  readonly state: number
  readonly width: number
  readonly height: number
  readonly part: { readonly x: number; readonly y: number; readonly width: number; readonly height: number }
  readonly jpeg: Buffer
}

export interface ScreenNews {
  readonly picture?: ScreenPart
  readonly cursor?: RemoteDesktopCursor
}

/** A text in pieces, each of which keys can make, or can't. */
export type TextPieces = readonly { readonly text: string; readonly hasKeys: boolean }[]

/** What the host asks of the process that has the display. */
export interface ScreenCalls {
  displays(): Promise<readonly DesktopDisplay[]>
  /** What is new since it was last asked; it may wait a while for it. `anew`: all that there is. */
  look(displayId: string, anew: boolean): Promise<ScreenNews>
  act(displayId: string, events: readonly DesktopInput[]): Promise<void>
  piecesOf(text: string): Promise<TextPieces>
  modes(displayId: string): Promise<readonly DisplayMode[]>
  /** Null gives the screen back the size that it had. */
  setMode(displayId: string, modeId: string | null): Promise<void>
}

export type ScreenOrder = {
  [Call in keyof ScreenCalls]: readonly [Call, ...Parameters<ScreenCalls[Call]>]
}[keyof ScreenCalls]
