import { timingSafeEqual } from 'node:crypto'

/** The time it takes tells nobody how much of a secret they have guessed. */
export function isSameSecret(given: string, secret: string): boolean {
  const [one, other] = [Buffer.from(given), Buffer.from(secret)]
  return one.length === other.length && timingSafeEqual(one, other)
}
