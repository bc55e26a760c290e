/*
 * Reduces a list of unknown shape to servers whose addresses and credentials have the expected
 * form.
 */
import type { IceServers } from '@marnu/maker-shared/deviceLink/linePage'
import { recordsIn } from '@marnu/maker-shared/records'

const MAX_SERVERS = 10
const MAX_ADDRESS = 300

const isAddress = (url: unknown): url is string =>
  typeof url === 'string' && url.length <= MAX_ADDRESS && /^(?:stun|turn)s?:/.test(url) && !/[^\w.:[\]?=-]/.test(url)

/** A browser refuses them all because of one that it can't read. */
export function readIceServers(told: unknown): IceServers {
  // Cut before the check, so unusable entries count towards the ten.
  return recordsIn(told)
    .slice(0, MAX_SERVERS)
    .flatMap(({ urls, username, credential }) => {
      const addresses = [urls].flat().filter(isAddress)
      if (!addresses.length) return []
      // Credentials count only as a pair; otherwise the server is kept without them.
      const isKnown = typeof username === 'string' && typeof credential === 'string'
      return [{ urls: addresses, ...(isKnown && { username, credential }) }]
    })
}
