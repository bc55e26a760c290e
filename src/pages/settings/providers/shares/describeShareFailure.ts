import { extractIpcError } from '../../../ipcError'
import { describeFailure, type Translate } from '../../../texts'

/** What went wrong with a link, in words that say what to do. */
export function describeShareFailure(t: Translate, failure: unknown): string {
  const code = extractIpcError(failure)?.code
  if (code === 'INVALID_PARAMS') return t('providerShare.received.unreadable')
  if (code === 'NOT_FOUND') return t('ipcError.PROVIDER_SHARE_LINK_EXPIRED')
  return code === 'DEVICE_LINK_NOT_CONNECTED' ? t('providerShare.received.unreachable') : describeFailure(failure)
}
