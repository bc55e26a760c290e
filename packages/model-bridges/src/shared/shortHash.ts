import { createHash } from 'node:crypto'

export const shortHash = (text: string): string => createHash('sha256').update(text).digest('hex').slice(0, 8)

/** A name within a service's limit. Long ones keep their beginning and stay distinct. */
export function shortName(name: string, maxLength: number): string {
  return name.length <= maxLength ? name : `${name.slice(0, maxLength - 10)}__${shortHash(name)}`
}
