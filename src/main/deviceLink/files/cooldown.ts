const MAX_PEERS = 128
const MAX_FAILURES = 5
const [FIRST_MS, MOST_MS] = [30_000, 300_000]

/** Devices to which no direct line was found are not tried again at once. */
export function createPeerTransferCooldown(now: () => number) {
  /** Who has failed last stands last. */
  const peers = new Map<string, { readonly failures: number; readonly until: number }>()
  return {
    remaining: (peer: string): number => Math.max(0, (peers.get(peer)?.until ?? 0) - now()),
    fail(peer: string): number {
      const failures = Math.min(MAX_FAILURES, (peers.get(peer)?.failures ?? 0) + 1)
      const delay = Math.min(MOST_MS, FIRST_MS * 2 ** (failures - 1))
      peers.delete(peer)
      const [oldest] = peers.keys()
      if (peers.size >= MAX_PEERS && oldest !== undefined) peers.delete(oldest)
      peers.set(peer, { failures, until: now() + delay })
      return delay
    },
    success: (peer: string) => void peers.delete(peer),
    clear: () => peers.clear(),
  }
}
