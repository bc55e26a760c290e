/*
 * Speaks the D-Bus protocol over one socket: method calls, signals, and answers to calls from
 * others. connectBus tries the addresses in turn, and a connection is handed out only after the
 * daemon has answered Hello. From then on each incoming message passes through receive, which
 * settles a waiting call by its serial, tells the signal listeners, or asks the handler of an
 * object. When the socket ends or close is called, the waiting calls are rejected and the
 * connection stays closed; a new one has to be made.
 */
import type { EventEmitter } from 'node:events'
import net from 'node:net'
import type { Unsubscribe } from '../types'

/** One connection to a message bus. Every call has a time limit, and nothing that a peer sends can throw here. */
export interface Bus {
  /** The unique name on the bus, such as ":1.42". */
  readonly name: string
  isOpen(): boolean
  call(call: BusCall): Promise<readonly unknown[]>
  listen(match: SignalMatch, listener: (body: readonly unknown[]) => void): Unsubscribe
  emit(signal: BusSignal): void
  /** Answers the method calls to one object. */
  serve(path: string, handler: MethodHandler): Unsubscribe
  onClosed(listener: () => void): Unsubscribe
  close(): void
}

interface BusCall {
  readonly destination: string
  readonly path: string
  readonly interface: string
  readonly member: string
  readonly signature?: string
  readonly body?: readonly unknown[]
  readonly timeoutMs?: number
}

interface BusSignal {
  readonly path: string
  readonly interface: string
  readonly member: string
  readonly signature?: string
  readonly body?: readonly unknown[]
}

interface SignalMatch {
  readonly sender?: string
  readonly path?: string
  readonly interface: string
  readonly member: string
}

export interface BusReply {
  readonly signature?: string
  readonly body?: readonly unknown[]
}

/** Null says that there is no such method. */
export type MethodHandler = (
  interfaceName: string,
  member: string,
  body: readonly unknown[],
) => BusReply | null | Promise<BusReply | null>

/** What the other side answered, by its name, such as "org.freedesktop.DBus.Error.ServiceUnknown". */
export class BusError extends Error {
  constructor(
    readonly code: string,
    text: string,
  ) {
    super(text || code)
    this.name = 'BusError'
  }
}

interface BusMessage {
  type: number
  serial: number
  flags?: number
  path?: string
  interface?: string
  member?: string
  destination?: string
  sender?: string
  replySerial?: number
  errorName?: string
  signature?: string
  body?: readonly unknown[]
}

interface NativeConnection extends EventEmitter {
  message(message: BusMessage): void
}

const METHOD_CALL = 1
const METHOD_RETURN = 2
const ERROR = 3
const SIGNAL = 4
const NO_REPLY_EXPECTED = 1
const CALL_LIMIT_MS = 3000

const daemon = { destination: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' }

/** Connects to the first address of the list that answers; null when none does within the limit. */
export async function connectBus(addresses: string, limitMs = 2000): Promise<Bus | null> {
  // The limit holds for each step, not for the whole list: connecting and Hello may take 2000 ms
  // each, so two silent addresses can cost up to 8000 ms.
  for (const target of parseBusAddresses(addresses)) {
    const bus = await connectOne(target, limitMs)
    if (bus) return bus
  }
  return null
}

/** The targets for `net.connect` of an address list such as "unix:path=/run/user/1000/bus;unix:abstract=/tmp/x". */
function parseBusAddresses(addresses: string): readonly net.NetConnectOpts[] {
  // An entry that can't be used gives no target instead of an error. From
  // "unix:path=/run/x,guid=1" comes the path /run/x; the guid is read but has no effect.
  return addresses.split(';').flatMap((address): net.NetConnectOpts[] => {
    const colon = address.indexOf(':')
    const values = new Map<string, string>()
    for (const pair of address.slice(colon + 1).split(',')) {
      const equals = pair.indexOf('=')
      if (equals > 0) values.set(pair.slice(0, equals), unescapeAddress(pair.slice(equals + 1)))
    }
    // Without a colon the index is -1, and slice(0, -1) would cut off the last character instead
    // of giving an empty kind.
    const kind = address.slice(0, Math.max(colon, 0))
    const path = values.get('path')
    const abstract = values.get('abstract')
    if (kind === 'unix' && path) return [{ path }]
    // A leading zero byte marks a socket in Linux's abstract namespace, which has no file.
    if (kind === 'unix' && abstract) return [{ path: `\0${abstract}` }]
    // A missing port becomes NaN, which fails the test below just as 0 does.
    const port = Number(values.get('port'))
    if (kind === 'tcp' && port) return [{ host: values.get('host') ?? 'localhost', port }]
    return []
  })
}

function unescapeAddress(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    // Not escaped after all: a path with a plain percent sign.
    return text
  }
}

async function connectOne(target: net.NetConnectOpts, limitMs: number): Promise<Bus | null> {
  // Loaded on first use, so that a machine without a bus doesn't pay for it.
  const { default: library } = (await import('@homebridge/dbus-native')) as unknown as {
    // The only export that it still has once it is built into the host.
    readonly default: { createConnection(options: { stream: net.Socket }): NativeConnection }
  }
  const socket = net.connect(target)
  // The bus must not keep the process alive.
  socket.unref()
  const connection = library.createConnection({ stream: socket })
  // The first of connect, error, close and the timer decides; later calls of settle change
  // nothing.
  const connected = await new Promise<boolean>((resolve) => {
    const timer = setTimeout(() => resolve(false), limitMs)
    const settle = (ok: boolean) => {
      clearTimeout(timer)
      resolve(ok)
    }
    connection.once('connect', () => settle(true))
    // Stays for the life of the connection: an error is always followed by "close".
    connection.on('error', () => settle(false))
    socket.once('close', () => settle(false))
  })
  if (!connected) {
    // After a timeout the socket may still be connecting, so it has to be dropped here.
    socket.destroy()
    return null
  }
  // Must exist before Hello is sent, since the answer arrives through its message listener. The
  // daemon demands Hello as the first message and answers with the unique name.
  const bus = new Connection(connection, socket)
  try {
    const [name] = await bus.call({ ...daemon, member: 'Hello', timeoutMs: limitMs })
    bus.name = String(name)
    return bus
  } catch {
    // A bus that refuses us is as good as none.
    bus.close()
    return null
  }
}

class Connection implements Bus {
  name = ''
  private serial = 1
  private open = true
  /**
   * Calls without an answer yet, by serial. An entry leaves on reply, error, timeout or the end of
   * the connection.
   */
  private readonly waiting = new Map<number, { resolve(body: readonly unknown[]): void; reject(error: Error): void }>()
  private readonly listeners = new Set<{ match: SignalMatch; listener: (body: readonly unknown[]) => void }>()
  /**
   * One handler for each path; serving a path again replaces the earlier one.
   */
  private readonly objects = new Map<string, MethodHandler>()
  private readonly closeListeners = new Set<() => void>()

  constructor(
    private readonly connection: NativeConnection,
    private readonly socket: net.Socket,
  ) {
    connection.on('message', (message: BusMessage) => this.receive(message))
    // Both events may come for one socket; ended() does its work for the first and ignores the
    // second.
    socket.once('close', () => this.ended())
    socket.once('end', () => this.ended())
  }

  isOpen(): boolean {
    return this.open
  }

  call({ timeoutMs = CALL_LIMIT_MS, ...call }: BusCall): Promise<readonly unknown[]> {
    return new Promise((resolve, reject) => {
      // Calls, signals and replies share this counter. It starts at 1 because 0 is not a valid
      // serial in D-Bus.
      const serial = this.serial++
      const timer = setTimeout(() => {
        // An answer that comes after this finds no entry and is dropped.
        this.waiting.delete(serial)
        reject(new BusError('org.freedesktop.DBus.Error.Timeout', `${call.interface}.${call.member} did not answer`))
      }, timeoutMs)
      const settled = () => {
        clearTimeout(timer)
        this.waiting.delete(serial)
      }
      this.waiting.set(serial, {
        resolve: (body) => {
          settled()
          resolve(body)
        },
        reject: (error) => {
          settled()
          reject(error)
        },
      })
      try {
        this.send({ type: METHOD_CALL, serial, ...call })
      } catch (error) {
        // Sending throws at once on a closed connection. Rejecting through the entry also stops
        // the timer and clears the map.
        this.waiting.get(serial)?.reject(error instanceof Error ? error : new Error(String(error)))
      }
    })
  }

  listen(match: SignalMatch, listener: (body: readonly unknown[]) => void): Unsubscribe {
    const entry = { match, listener }
    this.listeners.add(entry)
    // The daemon passes on broadcast signals only to those who asked by such a rule. A match of
    // interface a.B and member C becomes "type=signal,interface='a.B',member='C'".
    const rule = ['type=signal', ...Object.entries(match).map(([key, value]) => `${key}='${value}'`)].join(',')
    const ask = (member: string) =>
      // Fails only when the connection is ending, and then there is nothing to hear.
      this.call({ ...daemon, member, signature: 's', body: [rule] }).catch(() => {})
    void ask('AddMatch')
    return () => {
      // A second call finds the entry gone, so the rule is taken back just once.
      if (this.listeners.delete(entry) && this.open) void ask('RemoveMatch')
    }
  }

  emit(signal: BusSignal): void {
    // On a closed connection a signal is dropped silently, whereas a call is rejected.
    if (this.open) this.send({ type: SIGNAL, serial: this.serial++, ...signal })
  }

  serve(path: string, handler: MethodHandler): Unsubscribe {
    this.objects.set(path, handler)
    return () => {
      // If another handler has since taken the path, it stays.
      if (this.objects.get(path) === handler) this.objects.delete(path)
    }
  }

  onClosed(listener: () => void): Unsubscribe {
    this.closeListeners.add(listener)
    return () => this.closeListeners.delete(listener)
  }

  close(): void {
    // Comes first, so that waiting calls are rejected now and not when the socket reports its
    // close.
    this.ended()
    this.socket.destroy()
  }

  private ended(): void {
    if (!this.open) return
    // Set before anyone is told, so that a listener that calls close() again doesn't start a
    // second round and one that sends is refused.
    this.open = false
    // Each reject removes its entry from the map, hence the copy.
    for (const call of [...this.waiting.values()]) call.reject(closedError())
    for (const listener of [...this.closeListeners]) listener()
    this.listeners.clear()
  }

  private send(message: BusMessage): void {
    if (!this.open) throw closedError()
    this.connection.message(message)
  }

  /**
   * Sorts by message type. A missing reply serial becomes 0, which no waiting call has, so such a
   * reply is ignored.
   */
  private receive(message: BusMessage): void {
    const body = message.body ?? []
    if (message.type === METHOD_CALL) void this.answer(message, body)
    else if (message.type === SIGNAL) this.deliver(message, body)
    else if (message.type === METHOD_RETURN) this.waiting.get(message.replySerial ?? 0)?.resolve(body)
    else if (message.type === ERROR) {
      const text = typeof body[0] === 'string' ? body[0] : ''
      this.waiting.get(message.replySerial ?? 0)?.reject(new BusError(message.errorName ?? '', text))
    }
  }

  private deliver(message: BusMessage, body: readonly unknown[]): void {
    // The copy lets a listener unsubscribe while the signal is being delivered. A match without a
    // path takes the signal from every object.
    for (const { match, listener } of [...this.listeners]) {
      const fits = match.interface === message.interface && match.member === message.member
      if (fits && (!match.path || match.path === message.path)) listener(body)
    }
  }

  private async answer(call: BusMessage, body: readonly unknown[]): Promise<void> {
    // The serial 0 is a placeholder; reply() puts in the real one when it sends.
    const reply = { serial: 0, replySerial: call.serial, destination: call.sender }
    const fail = (errorName: string, text: string) =>
      this.reply(call, { ...reply, type: ERROR, errorName, signature: 's', body: [text] })
    try {
      const handler = this.objects.get(call.path ?? '')
      // An unknown path and a handler's null both end as UnknownMethod. An empty object is a
      // success without values, and a throw or rejection becomes the Failed error.
      const result = await handler?.(call.interface ?? '', call.member ?? '', body)
      if (result) this.reply(call, { ...reply, type: METHOD_RETURN, ...result })
      else fail('org.freedesktop.DBus.Error.UnknownMethod', `No method ${call.interface}.${call.member}`)
    } catch (error) {
      fail('org.freedesktop.DBus.Error.Failed', error instanceof Error ? error.message : String(error))
    }
  }

  private reply(call: BusMessage, message: BusMessage): void {
    // The handler may have taken a while, so the connection can be gone by now. The flags are
    // bits: 3 & 1 gives 1, and the caller gets no reply.
    if (!this.open || (call.flags ?? 0) & NO_REPLY_EXPECTED) return
    this.send({ ...message, serial: this.serial++ })
  }
}

function closedError(): BusError {
  return new BusError('org.freedesktop.DBus.Error.Disconnected', 'The message bus is gone')
}
