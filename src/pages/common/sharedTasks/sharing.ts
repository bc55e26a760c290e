import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { useCallback } from 'react'
import { bridgeOf } from '../../host'
import { translate } from '../../texts'
import { Store } from '../../ui/Store'
import { useHostAnswer } from '../useHostAnswer'

export interface SharingTask {
  /** Undefined where the user only wants to join somebody else. */
  readonly session?: { readonly id: string; readonly title: string }
  /** With which he was invited. */
  readonly link?: string
}

/** Who is in a session, as long as the user thinks about that. */
class Sharing extends Store<SharingTask | null> {
  readonly open = ({ id, title }: Pick<SessionRow, 'id' | 'title'>): void =>
    this.replace({ session: { id, title: title || translate('sessionList.untitled') } })
  readonly join = (link: string): void => this.replace({ link })
  readonly close = (): void => this.replace(null)
}

export const sharing = new Sharing(null)

/** Who is in a session, also as others come and leave. */
export const useSharedSession = (sessionId: string) =>
  useHostAnswer(
    useCallback(() => bridgeOf(sessionId).sharedTasks.read(sessionId), [sessionId]),
    useCallback(
      (listener: () => void) =>
        bridgeOf(sessionId).sharedTasks.onChanged((changed) => {
          if (changed.sessionId === sessionId) listener()
        }),
      [sessionId],
    ),
  )
