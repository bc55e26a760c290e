/*
 * Joins the epoch, poll, inbox and outbox groups into one table of named transactions; where two
 * groups shared a name, the later spread would win.
 */
import type { NamedTransactions } from '../namedTransaction'
import { WECHAT_EPOCH_TRANSACTIONS } from './bindingEpochs'
import { WECHAT_INBOX_TRANSACTIONS } from './inbox'
import { WECHAT_OUTBOX_TRANSACTIONS } from './outbox'
import { WECHAT_POLL_TRANSACTIONS } from './pollBatch'

export const WECHAT_TRANSACTIONS = {
  ...WECHAT_EPOCH_TRANSACTIONS,
  ...WECHAT_POLL_TRANSACTIONS,
  ...WECHAT_INBOX_TRANSACTIONS,
  ...WECHAT_OUTBOX_TRANSACTIONS,
} satisfies NamedTransactions
