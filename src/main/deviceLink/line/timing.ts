/** All in milliseconds. */
export interface LineTiming {
  /** How long a request waits for its answer. */
  readonly requestMs: number
  /** How long a device may take to accept a link. */
  readonly openMs: number
  /** What has not arrived after this is sent again. */
  readonly retryMs: number
  /** A device that is off is tried again after this, unless the relay tells earlier that it is back. */
  readonly offlineMs: number
  /** What a device works on for this one is given up once it was away for so long. */
  readonly awayMs: number
  /** Who has said nothing for so long is asked whether the link still stands. */
  readonly silenceMs: number
  readonly handshakeMs: number
  readonly pingMs: number
  readonly reconnectBaseMs: number
  readonly reconnectMaxMs: number
  readonly congestionBaseMs: number
  readonly congestionMaxMs: number
  /** A connection that has stood so long makes up for earlier ones. */
  readonly stableMs: number
  /** A token that was just renewed isn't renewed again before. */
  readonly renewalMs: number
}

export const LINE_TIMING: LineTiming = {
  ...{ requestMs: 30_000, openMs: 15_000, retryMs: 3000, offlineMs: 30_000, awayMs: 60_000 },
  ...{ silenceMs: 30_000, handshakeMs: 15_000, pingMs: 10_000, reconnectBaseMs: 1000, reconnectMaxMs: 30_000 },
  ...{ congestionBaseMs: 5000, congestionMaxMs: 120_000, stableMs: 60_000, renewalMs: 60_000 },
}

interface Backoff {
  /** Tries that failed before. */
  readonly attempt: number
  /** How often in a row the relay had too much to carry. */
  readonly congestion: number
  /** From 0 to 1, so that devices which were cut together don't come back together. */
  readonly random: number
}

export function computeReconnectDelayMs({ attempt, congestion, random }: Backoff, timing: LineTiming): number {
  const { reconnectBaseMs, reconnectMaxMs, congestionBaseMs, congestionMaxMs } = timing
  const usual = Math.min(reconnectBaseMs * 2 ** Math.min(attempt, 30), reconnectMaxMs)
  const crowded = congestion ? Math.min(congestionBaseMs * 2 ** Math.min(congestion - 1, 30), congestionMaxMs) : 0
  return Math.round(Math.max(usual, crowded) * (0.7 + 0.3 * random))
}
