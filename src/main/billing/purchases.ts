import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import type { PaymentOrder } from '@marnu/maker-shared/channels/billing'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'

interface Purchase {
  readonly wish: string
  readonly key: string
  /** Missing as long as the service has told of no order. */
  readonly orderId?: string
}

const MAX_PURCHASES = 50

/**
 * The service makes one order for each key. The same wish keeps its key until the page has heard how it ended: a second
 * press, and one after an answer that never came or a new start of the app, finds the order that is there.
 */
export function createPurchases(filePath: () => string) {
  function read(): readonly Purchase[] {
    const { purchases } = parseJsonRecord(readAtomicFileSync(filePath())) ?? {}
    return Array.isArray(purchases) ? purchases.filter(isPurchase) : []
  }
  const write = (purchases: readonly Purchase[]) =>
    atomicWriteFileSync(filePath(), JSON.stringify({ purchases: purchases.slice(0, MAX_PURCHASES) }))

  function settle(...orders: readonly Pick<PaymentOrder, 'orderId' | 'status'>[]): void {
    const over = orders.filter(({ status }) => status !== 'PENDING')
    if (!over.length) return
    const purchases = read()
    const open = purchases.filter((one) => !over.some(({ orderId }) => orderId === one.orderId))
    if (open.length < purchases.length) write(open)
  }

  return {
    /** The key with which the wish is sent. It is stored before: what isn't could be ordered twice. */
    keyOf(wish: string, proposed: string): string {
      const purchases = read()
      const known = purchases.find((one) => one.wish === wish)
      if (!known) write([{ wish, key: proposed }, ...purchases])
      return known?.key ?? proposed
    },
    noteOrder(wish: string, order: PaymentOrder): void {
      write(read().map((one) => (one.wish === wish ? { ...one, orderId: order.orderId } : one)))
      settle(order)
    },
    /** The service has made no order of it. */
    forget: (wish: string) => write(read().filter((one) => one.wish !== wish)),
    settle,
  }
}

const isPurchase = (value: unknown): value is Purchase =>
  isRecord(value) && typeof value.wish === 'string' && typeof value.key === 'string'
