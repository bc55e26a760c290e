/**
 * Reads the request and token limits from an upstream's response headers into numbers, leaving out
 * each field whose header is missing or not a finite number.
 */
export interface RateLimits {
  readonly limitRequests?: number
  readonly remainingRequests?: number
  readonly limitTokens?: number
  readonly remainingTokens?: number
}

const HEADERS: Readonly<Record<keyof RateLimits, string>> = {
  limitRequests: 'x-ratelimit-limit-requests',
  remainingRequests: 'x-ratelimit-remaining-requests',
  limitTokens: 'x-ratelimit-limit-tokens',
  remainingTokens: 'x-ratelimit-remaining-tokens',
}

export function parseRateLimitHeaders(headers: { get(name: string): string | null }): RateLimits | undefined {
  const found = Object.entries(HEADERS).flatMap(([field, name]) => {
    const text = headers.get(name)?.trim()
    const value = Number(text)
    // The text is checked as well because Number('') is 0, which would make a blank header look
    // like an exhausted limit.
    return text && Number.isFinite(value) ? [[field, value] as const] : []
  })
  // Without a single usable header the result is undefined, not an empty object.
  return found.length ? Object.fromEntries(found) : undefined
}
