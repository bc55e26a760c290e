import type { ScreenPlace } from '@marnu/maker-shared/channels'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { DragEvent } from 'react'
import { showFailure } from '../../common/tellFailure'
import { hostBridge, sessionPlaces } from '../../host'

/** Where the new window lies over this one, so that both can be seen. */
const OFFSET = 160
const SESSION_TYPE = 'application/x-marnu-session'

export function openInNewWindow(sessionId: string): void {
  sessionPlaces.noteOpened(sessionId)
  const place = screenPlace(window.screenX + OFFSET, window.screenY + OFFSET)
  hostBridge.maker.openSessionInNewWindow(sessionId, place).catch(showFailure)
}

export const isSessionDrag = ({ types }: DataTransfer): boolean => types.includes(SESSION_TYPE)

/** Readable only once the session has been dropped. */
export function draggedSession(dragged: DataTransfer): string | undefined {
  return textOf(parseJsonRecord(dragged.getData(SESSION_TYPE))?.sessionId)
}

/**
 * Makes an element the handle by which a session can be dragged: beside another one, or out of the window into one of its
 * own.
 */
export function sessionDragHandle({ id }: Pick<SessionRow, 'id'>) {
  return {
    draggable: true,
    onDragStart({ dataTransfer }: DragEvent) {
      sessionPlaces.noteOpened(id)
      dataTransfer.effectAllowed = 'copyMove'
      dataTransfer.setData(SESSION_TYPE, JSON.stringify({ sessionId: id }))
    },
    onDragEnd({ dataTransfer, screenX, screenY }: DragEvent) {
      // Somebody in the window has taken it.
      if (dataTransfer.dropEffect !== 'none') return
      hostBridge.maker.openSessionInNewWindowIfDroppedOutside(id, screenPlace(screenX, screenY)).catch(() => {}) // dropped in vain
    },
  }
}

function screenPlace(x: number, y: number): ScreenPlace {
  // The browser knows where the screen begins, the types don't.
  const { availLeft, availTop, availWidth, availHeight } = screen as Screen & { availLeft: number; availTop: number }
  const workArea = { x: availLeft, y: availTop, width: availWidth, height: availHeight }
  return { x: Math.round(x), y: Math.round(y), workArea }
}
