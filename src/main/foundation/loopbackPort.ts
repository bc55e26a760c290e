import { randomInt } from 'node:crypto'
import type { Server } from 'node:http'
import { listenOnLoopback } from '@marnu/host-files/loopback'
import { errorCode, errorText } from './errorCode'
import type { Logger } from './types'

/** No port in this range is on the Fetch standard's list of blocked ports. */
const LOOPBACK_CANDIDATE_PORT_MIN = 20_000
const LOOPBACK_CANDIDATE_PORT_MAX = 60_999
const LOOPBACK_BIND_MAX_ATTEMPTS = 30

const RETRYABLE = new Set(['EADDRINUSE', 'EACCES', 'EPERM'])

/** Binds a random port that every fetch may use: some systems give out blocked ones when asked for any. */
export async function listenOnFetchSafeLoopbackPort(
  server: Server,
  { host, log, name }: { readonly host: string; readonly log: Pick<Logger, 'warn'>; readonly name: string },
  candidate = () => randomInt(LOOPBACK_CANDIDATE_PORT_MIN, LOOPBACK_CANDIDATE_PORT_MAX + 1),
): Promise<number> {
  let last = ''
  for (let attempt = 1; attempt <= LOOPBACK_BIND_MAX_ATTEMPTS; attempt++) {
    const port = candidate()
    try {
      return await listenOnLoopback(server, port, host)
    } catch (error) {
      if (!RETRYABLE.has(errorCode(error) ?? '')) throw error
      last = `; last error ${errorText(error)}`
      log.warn(`${name} loopback port candidate unavailable; retrying`, { port, attempt })
    }
  }
  throw new Error(
    `${name}: failed to bind Fetch-safe loopback port after ${LOOPBACK_BIND_MAX_ATTEMPTS} attempts${last}`,
  )
}
