import type { UpdatePhase } from '@marnu/maker-shared/channels'
import { Store } from '../../ui/Store'

const LOOK_AGAIN_MS = 60_000

interface UpdatePromptState {
  readonly dismissed: boolean
  /** Who holds it back: work that a restart would cut off, or the user. */
  readonly reason: 'busy' | 'user' | null
  /** The user has asked for it, and sees it whatever is at work. */
  readonly pinnedByUser: boolean
  /** The version that this is about. */
  readonly version: string | undefined
  /** Of this version nobody asks any more whether it may show. */
  readonly settledVersion: string | undefined
}

export const offersUpdate = (status: UpdatePhase): boolean => status === 'ready'

/** Whether the offer to install a new version shows. It never appears while work goes on that a restart would cut off. */
export class UpdatePromptStore extends Store<UpdatePromptState> {
  constructor() {
    super({ dismissed: true, reason: 'busy', pinnedByUser: false, version: undefined, settledVersion: undefined })
  }

  readonly isDecidedFor = (version: string | undefined): boolean => {
    const { dismissed, reason, version: known } = this.getSnapshot()
    return dismissed && reason === 'user' && known === version
  }

  readonly isSettledFor = (version: string | undefined): boolean =>
    version !== undefined && this.getSnapshot().settledVersion === version

  readonly isNewUpdateAfterDismiss = (status: UpdatePhase, version: string | undefined): boolean => {
    const { dismissed, version: known } = this.getSnapshot()
    return offersUpdate(status) && dismissed && known !== version
  }

  readonly deferBecauseBusy = (status: UpdatePhase, version: string | undefined): void => {
    const { reason, pinnedByUser } = this.getSnapshot()
    if (!offersUpdate(status) || reason === 'user' || pinnedByUser) return
    this.#change({ dismissed: true, reason: 'busy', version })
  }

  /** Nothing is at work. From here on it stays, also when something begins. */
  readonly showBecauseIdle = (version: string | undefined): void =>
    this.#change({ dismissed: false, reason: null, version, settledVersion: version })

  readonly dismiss = (version: string | undefined): void =>
    this.#change({ dismissed: true, reason: 'user', pinnedByUser: false, version })

  readonly restore = ({ pin }: { readonly pin: boolean }): void =>
    this.#change({ dismissed: false, reason: null, pinnedByUser: pin })

  readonly clearAutoDecision = (): void => this.#change({ settledVersion: undefined })

  #change(change: Partial<UpdatePromptState>): void {
    const before = this.getSnapshot()
    const next = { ...before, ...change }
    // The views that follow it act on each change.
    if (JSON.stringify(next) !== JSON.stringify(before)) this.replace(next)
  }
}

/** Shows the offer once nothing is at work. The answer ends that. */
export function followBusyWork(
  prompt: UpdatePromptStore,
  status: UpdatePhase,
  version: string | undefined,
  isBusy: () => Promise<boolean>,
): () => void {
  if (prompt.isNewUpdateAfterDismiss(status, version)) {
    if (prompt.getSnapshot().reason === 'busy') prompt.deferBecauseBusy(status, version)
    else {
      prompt.restore({ pin: false })
      prompt.clearAutoDecision()
    }
  }
  const isOver = () => prompt.getSnapshot().reason === 'user' || prompt.isSettledFor(version)
  let hasEnded = false
  let timer: ReturnType<typeof setTimeout> | undefined
  const look = async () => {
    const busy = await isBusy().catch(() => true) // it can't be told, so it counts as work
    if (hasEnded || isOver()) return
    if (busy) prompt.deferBecauseBusy(status, version)
    else prompt.showBecauseIdle(version)
    // The change has begun another look.
    if (!hasEnded) timer = setTimeout(look, LOOK_AGAIN_MS)
  }
  if (!isOver()) void look()
  return () => {
    hasEnded = true
    clearTimeout(timer)
  }
}
