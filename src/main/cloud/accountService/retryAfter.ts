const LATEST_TIME = 8.64e15

/** Until when the server asks not to be asked again, in milliseconds since 1970. */
export function retryAfterDeadline(headers: Headers, now = Date.now()): number | undefined {
  const text = headers.get('retry-after')?.trim()
  if (!text) return undefined
  const deadline = /^\d+$/.test(text) ? now + Number(text) * 1000 : dateDeadline(text, headers.get('date'), now)
  if (deadline === undefined || !Number.isSafeInteger(deadline) || deadline < 0 || deadline > LATEST_TIME) {
    return undefined
  }
  return Math.max(now, deadline)
}

/** The server's own clock counts, where it tells it: the user's can be wrong. */
function dateDeadline(text: string, serverDate: string | null, now: number): number | undefined {
  const until = /[a-z]{3}/i.test(text) ? Date.parse(text) : Number.NaN
  if (Number.isNaN(until)) return undefined
  const serverNow = Date.parse(serverDate ?? '')
  return Number.isNaN(serverNow) ? until : now + Math.max(0, until - serverNow)
}
