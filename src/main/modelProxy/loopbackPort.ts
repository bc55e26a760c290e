/*
 * Binds an HTTP server to a randomly drawn port of the given host and returns the port. Each
 * attempt draws anew and waits for listen, which turns the server's two possible events into one
 * promise.
 */
import { randomInt } from 'node:crypto'
import type { Server } from 'node:http'
import { errorCode, errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import { LOOPBACK_BIND_MAX_ATTEMPTS, LOOPBACK_CANDIDATE_PORT_MAX, LOOPBACK_CANDIDATE_PORT_MIN } from './limits'

const RETRYABLE = new Set(['EADDRINUSE', 'EACCES', 'EPERM'])

/** Binds a random port that every fetch may use: some systems give out blocked ones when asked for any. */
export async function listenOnFetchSafeLoopbackPort(
  server: Server,
  host: string,
  log: Pick<Logger, 'warn'>,
  candidate = () => randomInt(LOOPBACK_CANDIDATE_PORT_MIN, LOOPBACK_CANDIDATE_PORT_MAX + 1),
): Promise<number> {
  let last = ''
  for (let attempt = 1; attempt <= LOOPBACK_BIND_MAX_ATTEMPTS; attempt++) {
    const port = candidate()
    try {
      await listen(server, host, port)
      return port
    } catch (error) {
      // Another port wouldn't help against any other error, and one without a code counts as such.
      if (!RETRYABLE.has(errorCode(error) ?? '')) throw error
      last = `; last error ${errorText(error)}`
      log.warn('anthropic-compat-proxy loopback port candidate unavailable; retrying', { port, attempt })
    }
  }
  throw new Error(
    `anthropic-compat-proxy: failed to bind Fetch-safe loopback port after ${LOOPBACK_BIND_MAX_ATTEMPTS} attempts${last}`,
  )
}

function listen(server: Server, host: string, port: number): Promise<void> {
  return new Promise((resolve, reject) => {
    const failed = (error: Error) => {
      // The same server is tried again, so a failed attempt must not leave its listener behind.
      server.off('listening', bound)
      reject(error)
    }
    const bound = () => {
      // Left in place, it would swallow the server's next error unnoticed.
      server.off('error', failed)
      resolve()
    }
    server.once('error', failed).once('listening', bound).listen(port, host)
  })
}
