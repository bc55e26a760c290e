import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { translate } from '../../texts'
import { Store } from '../../ui/Store'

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
