import { isIP, type Socket } from 'node:net'

const VERSION = 5
const NO_LOGIN = 0
const LOGIN = 2
const CONNECT = 1
const ADDRESS_TYPE = { ipv4: 1, name: 3, ipv6: 4 } as const

const REPLIES: Readonly<Record<number, string>> = {
  1: 'general SOCKS server failure',
  2: 'connection not allowed by ruleset',
  3: 'network unreachable',
  4: 'host unreachable',
  5: 'connection refused',
  6: 'TTL expired',
  7: 'command not supported',
  8: 'address type not supported',
}

export interface Socks5Target {
  readonly host: string
  readonly port: number
  readonly credentials?: { readonly username: string; readonly password: string }
}

/** Asks the proxy at the other end of the socket to connect it on to the target (RFC 1928, RFC 1929). */
export async function socks5Connect(socket: Socket, { host, port, credentials }: Socks5Target): Promise<void> {
  const address = encodeAddress(host)
  const reader = createSocketReader(socket)
  try {
    socket.write(Buffer.from(credentials ? [VERSION, 2, NO_LOGIN, LOGIN] : [VERSION, 1, NO_LOGIN]))
    const [version, method] = await reader.read(2)
    if (version !== VERSION) throw new Error('socks5: the proxy does not speak SOCKS5')
    if (method === LOGIN && credentials) {
      socket.write(encodeLogin(credentials.username, credentials.password))
      const [, status] = await reader.read(2)
      if (status !== 0) throw new Error('socks5: the proxy refused the login')
    } else if (method !== NO_LOGIN) {
      throw new Error('socks5: the proxy asks for a login that is not configured')
    }
    socket.write(Buffer.concat([Buffer.from([VERSION, CONNECT, 0]), address, Buffer.from([port >> 8, port & 0xff])]))
    const [, reply = 0xff, , type] = await reader.read(4)
    if (reply !== 0) throw new Error(`socks5: ${replyErrorText(reply)}`)
    // The address from which the proxy connects is of no use to us, but it must be taken off the stream.
    const [length = 0] = type === ADDRESS_TYPE.ipv4 ? [4] : type === ADDRESS_TYPE.ipv6 ? [16] : await reader.read(1)
    await reader.read(length + 2)
  } finally {
    reader.release()
  }
}

function replyErrorText(code: number): string {
  return REPLIES[code] ?? `unknown reply code 0x${code.toString(16).padStart(2, '0')}`
}

/** Address type and address as they stand in a request. */
export function encodeAddress(hostname: string): Buffer {
  const host = hostname.replace(/^\[(.*)\]$/, '$1')
  if (isIP(host) === 4) return Buffer.from([ADDRESS_TYPE.ipv4, ...host.split('.').map(Number)])
  if (host.includes(':')) return Buffer.from([ADDRESS_TYPE.ipv6, ...ipv6Bytes(host)])
  const name = Buffer.from(host)
  if (!name.length || name.length > 255) throw new Error('socks5: the host name must have 1 to 255 bytes')
  return Buffer.concat([Buffer.from([ADDRESS_TYPE.name, name.length]), name])
}

/** The sixteen bytes of an IPv6 address, also of one with a dotted IPv4 tail. */
function ipv6Bytes(text: string): number[] {
  const address = text.split('%', 1)[0] ?? ''
  if (isIP(address) !== 6) throw new Error('socks5: invalid IPv6 address')
  const hex = address.replace(/(?<!\d)(\d+)\.(\d+)\.(\d+)\.(\d+)$/, (_, ...part) => {
    const [a, b, c, d] = part.map(Number) as [number, number, number, number]
    return `${((a << 8) | b).toString(16)}:${((c << 8) | d).toString(16)}`
  })
  const [head = [], tail = []] = hex.split('::').map((side) => (side ? side.split(':') : []))
  const zeros = Array<string>(8 - head.length - tail.length).fill('0')
  return [...head, ...zeros, ...tail].flatMap((group) => {
    const value = Number.parseInt(group, 16)
    return [value >> 8, value & 0xff]
  })
}

function encodeLogin(username: string, password: string): Buffer {
  const [name, secret] = [Buffer.from(username), Buffer.from(password)]
  if (name.length > 255 || secret.length > 255) throw new Error('socks5: the login is too long')
  return Buffer.concat([Buffer.from([1, name.length]), name, Buffer.from([secret.length]), secret])
}

interface SocketReader {
  /** Exactly so many bytes; what follows them stays on the socket for the next layer. */
  read(count: number): Promise<Buffer>
  release(): void
}

function createSocketReader(socket: Socket): SocketReader {
  let waiting: { readonly count: number; settle(result: Buffer | Error): void } | undefined
  let failure: Error | undefined

  function serve() {
    if (!waiting) return
    const bytes: Buffer | null = failure ? null : socket.read(waiting.count)
    // A stream that has ended gives what is left, however little.
    if (bytes && bytes.length < waiting.count) failure = new Error('socks5: the proxy closed the connection')
    const result = failure ?? bytes
    if (!result) return
    const { settle } = waiting
    waiting = undefined
    settle(result)
  }
  function fail(error?: Error) {
    failure ??= error ?? new Error('socks5: the proxy closed the connection')
    serve()
  }
  const closed = () => fail()
  socket.on('readable', serve).on('error', fail).on('end', closed).on('close', closed)

  return {
    read(count) {
      if (waiting) return Promise.reject(new Error('socks5: concurrent read'))
      return new Promise((resolve, reject) => {
        waiting = { count, settle: (result) => (result instanceof Error ? reject(result) : resolve(result)) }
        serve()
      })
    },
    release() {
      socket.off('readable', serve).off('error', fail).off('end', closed).off('close', closed)
    },
  }
}
