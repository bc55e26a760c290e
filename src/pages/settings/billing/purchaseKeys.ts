interface Wish {
  readonly offerCode: string
}

const keys = new Map<string, { readonly offerCode: string; readonly key: string }>()

/**
 * The service makes one purchase for each key. The same wish keeps its key until its outcome is known: a second press,
 * or one after an answer that never came, finds the order that is there.
 */
export function purchaseKey(wish: Wish): string {
  const name = JSON.stringify(wish)
  const { key } = keys.get(name) ?? { key: crypto.randomUUID() }
  keys.set(name, { offerCode: wish.offerCode, key })
  return key
}

/** The user has seen how it ended: from now on the same wish is another purchase. */
export function settlePurchase({ offerCode }: Wish): void {
  for (const [name, known] of keys) if (known.offerCode === offerCode) keys.delete(name)
}
