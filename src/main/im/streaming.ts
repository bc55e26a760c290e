import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { StreamingTextHandle } from './types'

interface GrowingMessage {
  readonly messageId: string
  /** What it shows already. */
  readonly text: string
  readonly edit: (text: string) => Promise<unknown>
  /** Its last text stands, or nobody waits for it. */
  readonly onEnd?: () => void
  readonly log: Logger
}

/** A message that is changed as the answer grows: one change at a time, and the last one always wins. */
export function growingMessage({ messageId, text, edit, onEnd, log }: GrowingMessage): StreamingTextHandle {
  let shown = text
  let wanted = text
  let isOver = false
  let onItsWay: Promise<unknown> | undefined
  function update(): void {
    if (onItsWay || isOver || shown === wanted) return
    shown = wanted
    onItsWay = edit(shown)
      .catch((error) => log.debug('a growing answer was not updated', { error: errorText(error) }))
      .finally(() => {
        onItsWay = undefined
        update()
      })
  }
  return {
    messageId,
    replace(next) {
      wanted = next
      update()
    },
    async finalize(last) {
      if (isOver) return
      isOver = true
      await onItsWay
      try {
        await edit(last)
      } catch (error) {
        // Whoever wants it there may try again.
        isOver = false
        throw error
      }
      onEnd?.()
    },
    close() {
      isOver = true
      onEnd?.()
    },
  }
}
