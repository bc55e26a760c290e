/*
 * Checks the payloads pages send before a request is built from them. Each parser first refuses
 * records with unexpected keys, then runs every field through a reader that gives null for what
 * doesn't fit, which checked turns into INVALID_PARAMS. The results are built anew with their
 * fields in a fixed order, which the purchase code relies on when it compares requests as text.
 */
import type { CreateSubscription, CreateTopup, QuotePlanChange } from '@marnu/maker-shared/channels/billing'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { boundedString, code, decimal, idempotencyKey, MAX_CURSOR_LENGTH } from './values'

// What a page sends. Whatever breaks the rules ends here, before anything leaves the computer.

/** A record that has no other keys than these. */
function onlyWith(value: unknown, keys: readonly string[], name: string): JsonRecord {
  // An extra key is refused, not dropped, so a misspelled optional field can't pass unnoticed.
  if (isRecord(value) && Object.keys(value).every((key) => keys.includes(key))) return value
  return throwIpcError('INVALID_PARAMS', `${name} is malformed`)
}

const checked = <T>(value: T | null, name: string): T =>
  value ?? throwIpcError('INVALID_PARAMS', `${name} is malformed`)

/** An amount of nothing buys nothing. */
const amountToPay = (value: unknown) => {
  const amount = decimal(value)
  // "0.00" is a valid decimal but has no digit from 1 to 9 and is refused; "0.01" passes.
  return amount && /[1-9]/.test(amount) ? amount : null
}

export function parseCreateTopup(payload: unknown): CreateTopup {
  const { request, idempotencyKey: key } = onlyWith(payload, ['request', 'idempotencyKey'], 'topup')
  const asked = onlyWith(request, ['offerCode', 'amount', 'purchaseOptionId'], 'request')
  // The amount may be left out, but an amount of null counts as given and is refused.
  const { offerCode, amount, purchaseOptionId } = asked
  return {
    request: {
      offerCode: checked(code(offerCode), 'offerCode'),
      ...(amount !== undefined && { amount: checked(amountToPay(amount), 'amount') }),
      purchaseOptionId: checked(boundedString(purchaseOptionId), 'purchaseOptionId'),
    },
    idempotencyKey: checked(idempotencyKey(key), 'idempotencyKey'),
  }
}

export function parseCreateSubscription(payload: unknown): CreateSubscription {
  const { request, idempotencyKey: key } = onlyWith(payload, ['request', 'idempotencyKey'], 'purchase')
  // There is no amount here: a payload that names one is malformed.
  const { offerCode, purchaseOptionId } = onlyWith(request, ['offerCode', 'purchaseOptionId'], 'request')
  return {
    request: {
      offerCode: checked(code(offerCode), 'offerCode'),
      purchaseOptionId: checked(boundedString(purchaseOptionId), 'purchaseOptionId'),
    },
    idempotencyKey: checked(idempotencyKey(key), 'idempotencyKey'),
  }
}

export function parseQuotePlanChange(payload: unknown): QuotePlanChange {
  const { request, idempotencyKey: key } = onlyWith(payload, ['request', 'idempotencyKey'], 'change')
  const { offerCode } = onlyWith(request, ['offerCode'], 'request')
  return {
    request: { offerCode: checked(code(offerCode), 'offerCode') },
    idempotencyKey: checked(idempotencyKey(key), 'idempotencyKey'),
  }
}

/** The one thing that is meant, ready to stand in a path. */
export function parseId(payload: unknown, name: 'orderId' | 'subscriptionId' | 'planChangeId'): string {
  // The record has to hold the id under the given name. An id such as "a/b" comes back as "a%2Fb"
  // and stays one segment of the path, so callers must not encode it again.
  const id = checked(boundedString(onlyWith(payload, [name], name)[name]), name)
  // Encoded, these would still be a way up.
  return /^\.{1,2}$/.test(id) ? throwIpcError('INVALID_PARAMS', `${name} is malformed`) : encodeURIComponent(id)
}

export function parseCursor(payload: unknown): string | undefined {
  // No payload at all asks for the first page, as does a record without a cursor. The cursor comes
  // back unencoded; the caller encodes it for the query.
  const { cursor } = payload === undefined ? {} : onlyWith(payload, ['cursor'], 'page')
  return cursor === undefined ? undefined : checked(boundedString(cursor, MAX_CURSOR_LENGTH), 'cursor')
}

export function parseRedirect(payload: unknown): string {
  // Addresses may be longer than the usual 256 characters. Only the shape is checked here; whether
  // the place is allowed is decided before opening.
  return checked(boundedString(onlyWith(payload, ['url'], 'payment').url, 4096), 'url')
}
