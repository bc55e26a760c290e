/*
 * Reads payment orders from the service's answers. What identifies and prices an order is
 * required, and its absence throws; the way to pay and the fulfillment status are allowed to be
 * missing. The list reads each entry with the same function but catches its failure, so one bad
 * order doesn't hide the others.
 */
import {
  type BillingOrderList,
  FULFILLMENT_STATUSES,
  PAYMENT_ORDER_STATUSES,
  type PaymentAction,
  type PaymentOrder,
} from '@marnu/maker-shared/channels/billing'
import { isRecord } from '@marnu/maker-shared/records'
import {
  boundedString,
  code,
  currency,
  decimal,
  invalidResponse,
  isoTime,
  MAX_CURSOR_LENGTH,
  MAX_QR_VALUE_LENGTH,
  oneOf,
  optional,
  required,
  requireRecord,
} from './values'

const MAX_ORDERS = 100

/** Says whether the user may be sent to an address to pay there. */
export type IsAllowedRedirect = (address: string) => boolean

/** How an order is paid; null for what can't be shown or may not be opened. */
export function projectPaymentAction(value: unknown, isAllowed: IsAllowedRedirect): PaymentAction | null {
  if (!isRecord(value)) return null
  const expiresAt = isoTime(value.expiresAt)
  // Both kinds of payment need a readable expiry; without one even a sound QR code is dropped.
  if (!expiresAt) return null
  if (value.type === 'QR_CODE') {
    const shown = boundedString(value.value, MAX_QR_VALUE_LENGTH)
    return shown ? { type: 'QR_CODE', value: shown, expiresAt } : null
  }
  const { type, url } = value
  // The address is judged only once it is known to be text. An unknown type ends as null, not as
  // an error.
  return type === 'REDIRECT' && typeof url === 'string' && isAllowed(url) ? { type, url, expiresAt } : null
}

export function projectPaymentOrder(body: unknown, isAllowed: IsAllowedRedirect): PaymentOrder {
  const order = requireRecord(body)
  // An unknown status gives null, and the spread below then leaves the field out altogether.
  const fulfillmentStatus = oneOf(FULFILLMENT_STATUSES)(order.fulfillmentStatus)
  return {
    orderId: required(boundedString(order.orderId)),
    productCode: required(code(order.productCode)),
    offerCode: required(code(order.offerCode)),
    amount: required(decimal(order.amount)),
    currency: required(currency(order.currency)),
    status: required(oneOf(PAYMENT_ORDER_STATUSES)(order.status)),
    paymentAction: projectPaymentAction(order.paymentAction, isAllowed),
    ...(fulfillmentStatus && { fulfillmentStatus }),
    createdAt: required(isoTime(order.createdAt)),
    updatedAt: required(isoTime(order.updatedAt)),
  }
}

/** An order that can't be understood is left out; a list that can't be is none. */
export function projectBillingOrderList(body: unknown, isAllowed: IsAllowedRedirect): BillingOrderList {
  const { orders, nextCursor } = requireRecord(body)
  // A list that is too long is refused, not cut, so no order goes missing unnoticed.
  if (!Array.isArray(orders) || orders.length > MAX_ORDERS) throw invalidResponse()
  return {
    orders: orders.flatMap((order) => {
      try {
        return projectPaymentOrder(order, isAllowed)
      } catch {
        // An empty array vanishes in flatMap: three entries with a bad second one give two orders.
        // The cursor is untouched, so paging goes on.
        return []
      }
    }),
    nextCursor: optional(nextCursor, (cursor) => boundedString(cursor, MAX_CURSOR_LENGTH)),
  }
}
