/*
 * Tests the way to a URL's host by proxy look-up, DNS look-up and TCP connection, and sums up the
 * findings in one line of text. The three run side by side, each against its own timer, and a
 * failure becomes a value instead of a rejection, so a dead host still gives a full result. The
 * work comes in as a `Probes` object and can be replaced by another.
 */
import dns from 'node:dns/promises'
import net from 'node:net'
import { errorCode, errorText } from '../foundation/errorCode'

const PROBE_TIMEOUT_MS = 5000

export type Probe<T> = ({ readonly ok: true } & T) | { readonly ok: false; readonly error: string }

export interface ProbeResult {
  readonly proxy: Probe<{ readonly value: string }>
  readonly dns: Probe<{ readonly addresses: readonly string[] }>
  readonly tcp: Probe<{ readonly elapsedMs: number }>
}

export interface Probes {
  resolveProxy(address: string): Promise<string>
  lookup(host: string): Promise<readonly string[]>
  connect(host: string, port: number, timeoutMs: number): Promise<void>
}

export const createDefaultProbes = (resolveProxy: Probes['resolveProxy']): Probes => ({
  resolveProxy,
  lookup: async (host) => (await dns.lookup(host, { all: true })).map(({ address }) => address),
  connect: (host, port, timeoutMs) =>
    new Promise((resolve, reject) => {
      const socket = net.connect({ host, port, timeout: timeoutMs })
      // The socket is closed on every outcome. Node's "timeout" event only reports idleness and
      // would leave the connection open.
      const end = (settle: () => void) => {
        socket.destroy()
        settle()
      }
      socket.once('connect', () => end(resolve))
      socket.once('error', (error) => end(() => reject(error)))
      socket.once('timeout', () => end(() => reject(new Error('ETIMEDOUT'))))
    }),
})

/** How far an address can be reached: by which proxy, under which numbers, and whether somebody listens there. */
export async function probeEndpointFetch(
  address: string,
  probes: Probes,
  timeoutMs = PROBE_TIMEOUT_MS,
): Promise<ProbeResult> {
  if (!URL.canParse(address)) {
    const invalid = { ok: false, error: 'invalid-url' } as const
    return { proxy: invalid, dns: invalid, tcp: invalid }
  }
  const { hostname, port, protocol } = new URL(address)
  // An IPv6 host stands in brackets in a URL, but look-up and connection want it bare: "[::1]"
  // becomes "::1".
  const host = hostname.replace(/^\[|\]$/g, '')
  // One start for all three; the time for TCP therefore includes the name resolution that
  // `net.connect` does itself.
  const started = performance.now()
  const [proxy, names, tcp] = await Promise.all([
    probe(timeoutMs, probes.resolveProxy(address), (value) => ({ value: value.trim() || 'unknown' })),
    probe(timeoutMs, probes.lookup(host), (addresses) => ({ addresses })),
    probe(timeoutMs, probes.connect(host, Number(port) || (protocol === 'http:' ? 80 : 443), timeoutMs), () => ({
      elapsedMs: Math.round(performance.now() - started),
    })),
  ])
  return { proxy, dns: names, tcp }
}

async function probe<R, T>(timeoutMs: number, work: Promise<R>, read: (found: R) => T): Promise<Probe<T>> {
  let timer: NodeJS.Timeout | undefined
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('ETIMEDOUT')), timeoutMs)
  })
  try {
    // When the limit wins, the work is not stopped; its later result is merely ignored.
    return { ok: true, ...read(await Promise.race([work, limit])) }
  } catch (error) {
    return { ok: false, error: errorCode(error) ?? errorText(error) }
  } finally {
    // Without this, the timer of a quick probe would keep the process awake until it ran out.
    clearTimeout(timer)
  }
}

export function summarizeProbes({ proxy, dns: names, tcp }: ProbeResult): string {
  return [
    `proxy=${proxy.ok ? proxy.value : proxy.error}`,
    `dns=${names.ok ? names.addresses.join(',') : names.error}`,
    `tcp=${tcp.ok ? `${tcp.elapsedMs}ms` : tcp.error}`,
  ].join(' ')
}
