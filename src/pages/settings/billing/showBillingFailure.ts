import { showFailure } from '../../common/tellFailure'
import { extractIpcError } from '../../ipcError'
import type { Translate } from '../../texts'
import { notices } from '../../ui/notices'

/** An answer that never came may hide an order: the user hears that trying again is safe. */
export function showBillingFailure(t: Translate, failure: unknown): void {
  if (extractIpcError(failure)?.code === 'INTERNAL') notices.error(t('billing.shop.unanswered'))
  else showFailure(failure)
}
