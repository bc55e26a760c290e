import type { HostBridge } from '@marnu/maker-shared/channels'
import { hostBridge } from '../../host'
import { translate } from '../../texts'
import { type NoticeHandle, notices } from '../../ui/notices'
import { createTransferProgressText } from './progress'

/** What is done by then needs no word. */
const TOLD_AFTER_MS = 600

export interface TransferHandle {
  /** For the request to the host. */
  readonly requestId: string
  readonly cancelled: boolean
  dispose(): void
}

/** Who brings the files: the account's own devices, if nobody else is named. */
export type TransferSource = Pick<HostBridge['deviceFiles'], 'cancel' | 'onProgress'>

/** Tells how a transfer goes that takes a while, and lets the user end it. */
export function startRemoteTransferToast(source: TransferSource = hostBridge.deviceFiles): TransferHandle {
  const requestId = crypto.randomUUID()
  const textOf = createTransferProgressText()
  let text = translate('chat.remoteFile.fetching')
  let toast: NoticeHandle | undefined
  let cancelled = false
  const cancel = () => {
    cancelled = true
    toast?.dismiss()
    source.cancel(requestId).catch(() => {}) // then it has ended
  }
  const content = () => ({
    tone: 'loading' as const,
    text,
    action: { label: translate('chat.remoteFile.cancelTransfer'), onSelect: cancel },
  })
  const stop = source.onProgress(({ transferId, ...progress }) => {
    if (transferId !== requestId) return
    text = textOf(progress)
    toast?.update(content())
  })
  const timer = setTimeout(() => {
    toast = notices.show(content())
  }, TOLD_AFTER_MS)
  return {
    requestId,
    get cancelled() {
      return cancelled
    },
    dispose() {
      clearTimeout(timer)
      stop()
      toast?.dismiss()
    },
  }
}
