/*
 * Opens ports on the loopback of a host and joins each connection that arrives there with a socket
 * to a target on this side. `ensure` records a target and arms it, which means asking the server
 * for the port; `#pass` then serves only armed records. Records outlive a connection: `disarm` has
 * to be called when it breaks and `rearm` when a new one is ready, which asks for the same ports
 * again.
 */
import { randomUUID } from 'node:crypto'
import net from 'node:net'
import type { Client, TcpConnectionDetails } from 'ssh2'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { RemoteHost } from '../types'
import { UNFORWARD_LIMIT_MS } from './limits'

const HOST = '127.0.0.1'

type ForwardTarget = Parameters<RemoteHost['ensureRemoteForward']>[0]

export interface RemoteForwardRecord {
  readonly spec: ForwardTarget
  /**
   * 0 leaves the choice to the server; once armed, it is the port that was really given.
   */
  remotePort: number
  /** The server passes it on just now. */
  armed: boolean
}

export interface ForwardsOptions {
  readonly hostId: string
  readonly log: Logger
  /** The connection, while it is ready. */
  readonly client: () => Client | undefined
  /** The server's process behind a connection of ours; ends one that was left behind by an earlier one. */
  readonly findServerProcess: () => Promise<string | undefined>
  readonly endServerProcess: (pid: string) => Promise<void>
}

/**
 * The preferred port isn't part of the key, so a second wish for the same target gets the port
 * that the first one has.
 */
const targetKey = ({ localHost, localPort }: Pick<ForwardTarget, 'localHost' | 'localPort'>) =>
  `${localHost}:${localPort}`

/** Ports on the loopback of a host that lead back here. They come back after a break. */
export class RemoteForwards {
  readonly #options: ForwardsOptions
  readonly #records = new Map<string, RemoteForwardRecord>()
  readonly #arming = new Map<string, Promise<void>>()
  /**
   * The client that already has our listener for incoming connections.
   */
  #listening: Client | undefined
  /** It holds the ports of the last connection, as long as nobody has told it of the break. */
  #serverProcess: string | undefined

  constructor(options: ForwardsOptions) {
    this.#options = options
  }

  async ensure(spec: ForwardTarget): Promise<{ readonly remotePort: number; close(): Promise<void> }> {
    const key = targetKey(spec)
    const known = [...this.#records].find(([, record]) => targetKey(record.spec) === key)
    const [id, record] = known ?? [randomUUID(), { spec, remotePort: spec.preferredRemotePort ?? 0, armed: false }]
    // Recorded before the server has answered, so a second call for the same target meanwhile
    // finds this record and makes no other.
    this.#records.set(id, record)
    try {
      if (!record.armed) await this.#arm(record)
    } catch (error) {
      // Only a new record is dropped. A known one stays and gets another chance at the next
      // `rearm`.
      if (!known) this.#records.delete(id)
      throw error
    }
    return {
      // A getter, because `rearm` can change the port after this was handed out.
      get remotePort() {
        return record.remotePort
      },
      close: () => this.close(id, record),
    }
  }

  async closeTarget(localHost: string, localPort: number): Promise<void> {
    const key = targetKey({ localHost, localPort })
    for (const [id, record] of this.#records) if (targetKey(record.spec) === key) await this.close(id, record)
  }

  async close(id: string, record: RemoteForwardRecord): Promise<void> {
    // Callers with the same target share one record: the first close ends it, and later ones find
    // nothing to do.
    if (!this.#records.delete(id)) return
    // The flag is taken before it is reset, since it decides whether the server has to be told at
    // all.
    const { armed, remotePort: port } = record
    record.armed = false
    const client = this.#options.client()
    if (!client || !armed) return
    // Never rejects: an answer, an error or the time limit each end the wait, and closing goes on.
    await new Promise<void>((resolve) => {
      const late = setTimeout(() => {
        this.#options.log.warn('unforwardIn timed out — proceeding (server remnant dies with connection)', { id, port })
        resolve()
      }, UNFORWARD_LIMIT_MS)
      const done = () => {
        clearTimeout(late)
        resolve()
      }
      try {
        client.unforwardIn(HOST, port, done)
      } catch {
        done() // The connection is gone, and the port with it.
      }
    })
  }

  /** The connection is gone. */
  disarm(): void {
    // The port numbers stay, so that `rearm` can ask for the same ones.
    for (const record of this.#records.values()) record.armed = false
  }

  /** After a new connection. */
  async rearm(): Promise<void> {
    const { hostId: id, log } = this.#options
    const stale = this.#serverProcess
    // Cleared so that `#ask` looks up the process of the new connection; the old one is kept in
    // `stale` for the case that it still holds a port.
    this.#serverProcess = undefined
    // A copy, because records can come and go during the waits.
    for (const record of [...this.#records.values()]) {
      const prevPort = record.remotePort
      record.armed = false
      // Failures come back as values, so one record can't stop the rest. Say port 4000 is held:
      // the stale process is ended and 4000 is asked for again. If it is still held, the server
      // picks, say, 41233, and `onRearmed` hears of that. Errors of another kind end the attempts
      // at once.
      const failure = await this.#arm(record).catch(async (error) => {
        if (!isHeld(error)) return error
        if (stale) await this.#options.endServerProcess(stale).catch(() => undefined)
        return this.#arm(record).catch(async (again) => {
          if (!isHeld(again)) return again
          // Somebody else has it: nobody's process is ended for that.
          record.remotePort = 0
          return this.#arm(record).catch((last) => last)
        })
      })
      const localTarget = targetKey(record.spec)
      if (failure) {
        log.error('ssh remote forward re-arm failed', { id, localTarget, error: errorText(failure) })
        continue
      }
      const { remotePort } = record
      // With the same port as before, nobody needs to be told.
      if (remotePort === prevPort) continue
      log.warn('ssh remote forward re-bound to a different port', { id, prevPort, remotePort })
      try {
        record.spec.onRearmed?.(remotePort)
      } catch (error) {
        log.warn('whoever uses the port did not take the new one', { id, error: errorText(error) })
      }
    }
  }

  /** Whoever wants the same target at the same time shares the work. */
  #arm(record: RemoteForwardRecord): Promise<void> {
    const key = targetKey(record.spec)
    const running = this.#arming.get(key)
    if (running) return running
    // Removed after success and failure alike, so a later call asks anew and doesn't get an old
    // result.
    const work = this.#ask(record).finally(() => this.#arming.delete(key))
    this.#arming.set(key, work)
    return work
  }

  async #ask(record: RemoteForwardRecord): Promise<void> {
    const client = this.#options.client()
    if (!client) throw new Error('the host is not connected')
    // Several records share a client, but it gets one listener; with two, each connection would be
    // answered twice.
    if (this.#listening !== client) {
      this.#listening = client
      client.on('tcp connection', (details, accept, reject) => this.#pass(details, accept, reject))
    }
    record.remotePort = await new Promise<number>((resolve, reject) => {
      client.forwardIn(HOST, record.remotePort, (error, port) =>
        error ? reject(error) : resolve(port || record.remotePort),
      )
    })
    record.armed = true
    // Looked up after the first port of a connection was granted, and then kept for the others.
    this.#serverProcess ??= await this.#options.findServerProcess()
  }

  #pass({ destPort }: TcpConnectionDetails, accept: () => NodeJS.ReadWriteStream, reject: () => void): void {
    const record = [...this.#records.values()].find(({ armed, remotePort }) => armed && remotePort === destPort)
    // Such as a connection that arrives while its port is just being closed.
    if (!record) return void reject()
    const far = accept() as net.Socket
    const near = net.connect(record.spec.localPort, record.spec.localHost)
    near.setNoDelay(true)
    // `pipe` carries data and a regular end, but no errors. Without these listeners an error would
    // go unhandled, and the other side would stay open.
    for (const [one, other] of [
      [far, near],
      [near, far],
    ] as const) {
      one.on('error', () => other.destroy())
      one.on('close', () => other.destroy())
    }
    far.pipe(near).pipe(far)
  }
}

/**
 * Goes by the wording of ssh2's error; if that changed, `rearm` would no longer free a held port
 * or switch to another one.
 */
const isHeld = (error: unknown) => /unable to bind/i.test(errorText(error))
