import type { UpdateStatus } from '@marnu/maker-shared/channels'
import { isRecord } from '@marnu/maker-shared/records'
import { hostBridge } from '../../host'
import { Store } from '../../ui/Store'
import { useStore } from '../../ui/useStore'

/** These stay as they are, and came with the page: asked for later, they would hold it up. */
export const offersUpdates = hostBridge.offersUpdates()
export const offersBeta = hostBridge.supportsBetaUpdateChannel()

/** How far the host is with a new version. An app that knows no address of releases stays idle. */
class UpdateStatusStore extends Store<UpdateStatus> {
  constructor() {
    super({ status: 'idle' })
    // It lives as long as the page.
    if (offersUpdates) this.#follow()
  }

  #follow(): void {
    hostBridge.onUpdateStatus((told) => this.#accept(told, told.progress))
    hostBridge.getUpdateStatus().then(
      (told) => this.#accept(told, this.getSnapshot().progress),
      () => {}, // the next push tells it
    )
  }

  #accept(told: unknown, progress: unknown): void {
    if (!isRecord(told) || typeof told.status !== 'string') return
    const { status, version = this.getSnapshot().version, errorCode } = told as unknown as UpdateStatus
    this.replace({
      status,
      ...(version !== undefined && { version }),
      ...(errorCode !== undefined && { errorCode }),
      ...(typeof progress === 'number' && { progress }),
    })
  }
}

export const updateStatus = new UpdateStatusStore()

export const useUpdateStatus = (): UpdateStatus => useStore(updateStatus)
