/*
 * Keeps one SSH connection to a host and opens commands, sockets, ports and SFTP sessions over it.
 * An attempt runs from connect() or the reconnect timer through #begin to #logIn, which stores the
 * client, sets the status to 'ready' and then rearms the forwards. When that client closes by
 * itself, #onBreak either gives up or plans the next attempt. #epoch tells a running attempt
 * whether it still counts, and #client tells event handlers whether their connection is still the
 * one in use. Channels can be opened only while the status is 'ready'.
 */
import type { Duplex } from 'node:stream'
import type { HostKeyMismatch, RemoteHostStatus } from '@marnu/maker-shared/remoteHosts/hosts'
import { quoteForShell } from '@marnu/maker-shared/shellQuotes'
import type { Client, ClientChannel, ExecOptions, SFTPWrapper } from 'ssh2'
import type { Unsubscribe } from '../../../shell/types'
import { errorText } from '../../foundation/errorCode'
import { Listeners } from '../../foundation/listeners'
import type { Logger } from '../../foundation/types'
import type {
  HostSnapshot,
  RemoteChannel,
  RemoteExecResult,
  RemoteHost,
  ResolveHostConfig,
  SshHostConfig,
} from '../types'
import { redactCredentials } from './authentication'
import { classifyConnectFailure, isAuthFailure, SshError } from './errors'
import { RemoteForwards } from './forwards'
import type { HostKey } from './hostKeys'
import { MAX_OUTPUT_BYTES, MAX_RECONNECTS, RECONNECT_FIRST_MS, RECONNECT_MOST_MS } from './limits'
import { HostKeyError, type LoginOptions, logIn } from './logIn'
import { toRemoteChannel } from './remoteChannel'

export interface RemoteHostOptions extends Pick<LoginOptions, 'hostKeys' | 'confirmFirstKey' | 'openWay'> {
  readonly resolveConfig: ResolveHostConfig
  readonly log: Logger
}

type StatusListener = Parameters<RemoteHost['onStatus']>[0]

/** One connection to a host. After a break it comes back by itself, unless that can't help. */
export class SshRemoteHost implements RemoteHost {
  readonly id: string
  readonly config: SshHostConfig
  readonly #options: RemoteHostOptions
  readonly #listeners: Listeners<Parameters<StatusListener>>
  readonly #forwards: RemoteForwards
  /** What the last login has used. */
  #used: SshHostConfig
  #status: RemoteHostStatus = 'disconnected'
  #statusChangedAt = Date.now()
  /**
   * Cleared only by a successful login, so snapshot() goes on showing the last error while the
   * host reconnects and after a disconnect.
   */
  #failure: unknown
  #mismatch: HostKeyMismatch | undefined
  #presentedKey: HostKey | undefined
  #client: Client | undefined
  /**
   * The attempt under way, shared by those who call connect() meanwhile.
   */
  #attempt: Promise<void> | undefined
  #reconnects = 0
  #timer: NodeJS.Timeout | undefined
  /** Raised by whatever makes an earlier attempt worthless. */
  #epoch = 0

  constructor(config: SshHostConfig, options: RemoteHostOptions) {
    this.id = config.id
    this.config = config
    this.#used = config
    this.#options = options
    this.#listeners = new Listeners('status of a host', options.log)
    this.#forwards = new RemoteForwards({
      hostId: config.id,
      log: options.log,
      // The forwards get a client only while the status is 'ready', the same condition that
      // #requireClient sets.
      client: () => (this.#status === 'ready' ? this.#client : undefined),
      findServerProcess: () => this.#findServerProcess(),
      endServerProcess: async (pid) => {
        // The process is killed only if its name still begins with "sshd", which "sshd-session"
        // does too. A pid that now belongs to another program is left alone, and the short sleep
        // follows either way.
        const script = `[ "$(cat /proc/${pid}/comm 2>/dev/null | cut -c1-4)" = sshd ] && kill ${pid}; sleep 0.2`
        await this.exec(`sh -c ${quoteForShell(script, false)}`, { timeoutMs: 5000 })
      },
    })
  }

  getStatus(): RemoteHostStatus {
    return this.#status
  }

  snapshot(): HostSnapshot {
    const lastError = this.#failure === undefined ? undefined : this.redact(errorText(this.#failure))
    return {
      config: this.config,
      status: this.#status,
      statusChangedAt: this.#statusChangedAt,
      ...(lastError && { lastError }),
      ...(this.#mismatch && { hostKeyMismatch: this.#mismatch }),
    }
  }

  /** The text without the places of the user's keys. */
  redact(text: string): string {
    // Goes by the resolved configuration, as that is the one logIn was given.
    return redactCredentials(this.#used, text)
  }

  /** What the host has shown when its key wasn't the known one. */
  get presentedKey(): HostKey | undefined {
    return this.#presentedKey
  }

  onStatus(listener: StatusListener): Unsubscribe {
    return this.#listeners.add(listener)
  }

  /**
   * A call during an attempt gets that attempt, and its own isUnattended has no effect. A call
   * while a reconnect is waiting starts at once, as #begin stops the timer, and the count of
   * reconnects starts anew.
   */
  connect({ isUnattended = false } = {}): Promise<void> {
    if (this.#status === 'ready') return Promise.resolve()
    if (this.#attempt) return this.#attempt
    this.#reconnects = 0
    return this.#begin(isUnattended ? undefined : this.#options.confirmFirstKey)
  }

  async disconnect(): Promise<void> {
    this.#stopWaiting()
    // A login still under way now finds itself outdated and destroys its own client when it gets
    // one. Since #attempt is cleared as well, a new connect() needn't wait for it.
    this.#epoch++
    this.#attempt = undefined
    const client = this.#client
    // Must be cleared before client.end(): the 'close' handler compares against it, and would
    // otherwise take this for a break and reconnect.
    this.#client = undefined
    this.#forwards.disarm()
    this.#setStatus('disconnected')
    if (!client) return
    await new Promise<void>((resolve) => {
      // A host that doesn't finish the goodbye within a second is cut off. The promise waits for
      // 'close' in both cases.
      const late = setTimeout(() => client.destroy(), 1000)
      client.once('close', () => {
        clearTimeout(late)
        resolve()
      })
      client.end()
    })
  }

  #begin(confirmFirstKey: RemoteHostOptions['confirmFirstKey']): Promise<void> {
    this.#stopWaiting()
    const epoch = ++this.#epoch
    const isCurrent = () => this.#epoch === epoch
    const attempt = this.#logIn(isCurrent, confirmFirstKey).finally(() => {
      // After a disconnect() a newer attempt may stand here, and an older one that ends late must
      // not remove it.
      if (this.#attempt === attempt) this.#attempt = undefined
    })
    this.#attempt = attempt
    // Whoever waits for it hears of the failure, and the status tells everybody else.
    attempt.catch(() => undefined)
    return attempt
  }

  async #logIn(isCurrent: () => boolean, confirmFirstKey: RemoteHostOptions['confirmFirstKey']): Promise<void> {
    const { hostKeys, openWay, resolveConfig, log } = this.#options
    const { id } = this
    this.#setStatus('connecting')
    let client: Client
    try {
      // Asked again for every attempt, so a reconnect works with what resolveConfig says by then.
      this.#used = await resolveConfig(this.config)
      client = await logIn(this.#used, {
        hostKeys,
        openWay,
        confirmFirstKey,
        onAuthenticating: () => isCurrent() && this.#setStatus('authenticating'),
      })
    } catch (error) {
      // An outdated attempt still rejects for whoever waits for it, but leaves the status and the
      // stored failure to its successor.
      if (isCurrent()) {
        this.#failure = error
        this.#mismatch = error instanceof HostKeyError ? error.mismatch : undefined
        this.#presentedKey = error instanceof HostKeyError ? error.presented : undefined
        log.warn('ssh connect failed', { id, code: classifyConnectFailure(error).code })
        this.#setStatus('failed')
      }
      throw error
    }
    // The login succeeded after a disconnect() or a newer attempt. Nobody else holds this client,
    // so it is ended here, with an empty 'error' handler because Node would throw an error without
    // one.
    if (!isCurrent()) {
      client.on('error', () => undefined).destroy()
      throw new SshError('SSH_CONNECT_FAILED', 'the connection is not wanted any more')
    }
    this.#client = client
    this.#failure = undefined
    this.#mismatch = undefined
    this.#presentedKey = undefined
    // A later break starts again with the shortest delay and the full number of attempts.
    this.#reconnects = 0
    // An error is only remembered here. What follows from it is decided at 'close', where #onBreak
    // reads it.
    client.on('error', (error) => {
      if (this.#client === client) this.#failure = error
    })
    client.once('close', () => {
      if (this.#client === client) this.#onBreak()
    })
    log.info('ssh connected', { id })
    // Has to come before rearm(), since the forwards are given no client until the status is
    // 'ready'.
    this.#setStatus('ready')
    await this.#forwards.rearm()
  }

  #onBreak(): void {
    this.#client = undefined
    this.#forwards.disarm()
    // The login cleared #failure, so what stands here came from the connection that just broke.
    // Without an error the break counts as one that a reconnect may mend.
    if (this.#failure !== undefined && isAuthFailure(errorText(this.#failure))) {
      this.#options.log.info('ssh skipping reconnect (auth failure is deterministic)', { id: this.id })
      this.#setStatus('failed')
    } else this.#scheduleReconnect()
  }

  #scheduleReconnect(): void {
    this.#stopWaiting()
    // Numbers start at 1, and the attempt numbered MAX_RECONNECTS is the last. When it fails, the
    // status 'failed' that #logIn has set stays.
    const attempt = ++this.#reconnects
    // Doubles each time: attempts 1, 2, 3 and 4 wait 1, 2, 4 and 8 times RECONNECT_FIRST_MS, but
    // no longer than RECONNECT_MOST_MS.
    const delayMs = Math.min(RECONNECT_FIRST_MS * 2 ** (attempt - 1), RECONNECT_MOST_MS)
    const { log } = this.#options
    const { id } = this
    this.#setStatus('reconnecting')
    log.info('ssh scheduling reconnect', { id, attempt, delayMs })
    // The timer is unreferenced, so a waiting reconnect doesn't keep the process running.
    this.#timer = setTimeout(() => {
      this.#timer = undefined
      // Nobody may be there who could look at a key.
      const work = this.#begin(undefined)
      // Read after #begin, which has raised it for this attempt. If it differs once the attempt
      // fails, a disconnect() or a newer attempt has taken over, and no further reconnect may be
      // planned.
      const epoch = this.#epoch
      work.catch((error) => {
        if (this.#epoch !== epoch) return
        const { code } = classifyConnectFailure(error)
        // Asking again can change nothing about the others.
        if (code === 'SSH_CONNECT_FAILED' && attempt < MAX_RECONNECTS) this.#scheduleReconnect()
        else log.warn('ssh reconnect exhausted', { id, error: errorText(error) })
      })
    }, delayMs).unref()
  }

  #stopWaiting(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }

  /**
   * Reads the error through snapshot(), so #failure has to be set before this is called. The time
   * and the listeners are renewed even if the status is the same as before.
   */
  #setStatus(status: RemoteHostStatus): void {
    this.#status = status
    this.#statusChangedAt = Date.now()
    const { lastError } = this.snapshot()
    this.#listeners.call({ status, ...(lastError && { lastError }) })
  }

  #requireClient(): Client {
    if (this.#client && this.#status === 'ready') return this.#client
    throw new SshError('SSH_NOT_CONNECTED', `the host "${this.id}" is not connected`)
  }

  /**
   * Resolves for any exit code, also one that isn't zero. It rejects if the channel can't be
   * opened or reports an error, if the output is too long, if time runs out, or if the connection
   * breaks before an exit code came.
   */
  async exec(
    command: string,
    { input, timeoutMs, label = 'command' }: Parameters<RemoteHost['exec']>[1] = {},
  ): Promise<RemoteExecResult> {
    const channel = await this.#open(command, {})
    return new Promise((resolve, reject) => {
      const out: Buffer[] = []
      const errors: Buffer[] = []
      let size = 0
      let exitCode = -1
      // Rejects before it destroys the channel: the 'close' that follows also tries to settle the
      // promise, and only the first call counts.
      const fail = (message: string, code: SshError['code'] = 'SSH_EXEC_FAILED') => {
        clearTimeout(late)
        reject(new SshError(code, `${label}: ${message}`))
        channel.destroy()
      }
      // The clock starts once the channel is open, and a missing or zero timeoutMs means no limit.
      const late = timeoutMs ? setTimeout(() => fail(`no end within ${timeoutMs} ms`), timeoutMs).unref() : undefined
      // Both streams add to one size, so MAX_OUTPUT_BYTES limits stdout and stderr together.
      const keep = (parts: Buffer[]) => (part: Buffer) => {
        size += part.length
        if (size <= MAX_OUTPUT_BYTES) parts.push(part)
        else fail('it says too much')
      }
      channel.on('data', keep(out))
      channel.stderr.on('data', keep(errors))
      channel.on('error', (error: Error) => fail(error.message))
      // Without one it has ended with its connection, or by a signal.
      channel.on('exit', (code: number | null) => {
        exitCode = code ?? -1
      })
      channel.on('close', () => {
        clearTimeout(late)
        // Both conditions are needed. A command ended by a signal has no code either, but while
        // the host is 'ready' it resolves with -1.
        if (exitCode < 0 && this.#status !== 'ready') return fail('the connection broke', 'SSH_NOT_CONNECTED')
        // Decoded only as a whole, because a character of several bytes may be split between two
        // parts.
        const text = (parts: Buffer[]) => Buffer.concat(parts).toString('utf8')
        resolve({ exitCode, stdout: text(out), stderr: text(errors) })
      })
      // Ends the command's input even without any, so that a command reading it doesn't wait
      // forever.
      channel.end(input)
    })
  }

  async execStream(
    command: string,
    { pty, env, timeoutMs }: Parameters<RemoteHost['execStream']>[1] = {},
  ): Promise<RemoteChannel> {
    const options = { ...(pty && { pty }), ...(env && { env: { ...env } }) }
    // timeoutMs limits only the opening of the channel, not how long the command runs.
    return toRemoteChannel(await this.#open(command, options, timeoutMs))
  }

  #open(command: string, options: ExecOptions, timeoutMs = 0): Promise<ClientChannel> {
    return inTime(timeoutMs, `execStream setup timed out after ${timeoutMs}ms`, (answer) =>
      this.#requireClient().exec(command, options, answer),
    )
  }

  openCommand(command: string): Promise<Duplex> {
    return this.#open(command, {})
  }

  openSocket(path: string): Promise<Duplex> {
    return inTime(0, '', (answer) => this.#requireClient().openssh_forwardOutStreamLocal(path, answer))
  }

  openSftp(): Promise<SFTPWrapper> {
    return inTime(0, '', (answer) => this.#requireClient().sftp(answer))
  }

  /** A way through this host to another one. */
  openPort(host: string, port: number): Promise<Duplex> {
    // The first two arguments name the origin of the connection. The target is looked up and
    // reached from this host, not from here.
    return inTime(0, '', (answer) => this.#requireClient().forwardOut('127.0.0.1', 0, host, port, answer))
  }

  ensureRemoteForward(target: Parameters<RemoteHost['ensureRemoteForward']>[0]) {
    // Without a ready connection this throws in the call itself, before the forwards hear of the
    // target.
    this.#requireClient()
    return this.#forwards.ensure(target)
  }

  closeRemoteForward(localHost: string, localPort: number): Promise<void> {
    return this.#forwards.closeTarget(localHost, localPort)
  }

  async #findServerProcess(): Promise<string | undefined> {
    // Climbs from the shell to its parents, at most eight steps, by the fourth field of
    // /proc/<pid>/stat. If bash is 900 and its parent 880 is called sshd, it prints 880. An empty
    // pid counts as 1 and ends the search. The backslash leaves that expansion to bash instead of
    // the template.
    const script = `pid=$$
for step in 1 2 3 4 5 6 7 8; do
  pid=$(cut -d ' ' -f 4 "/proc/$pid/stat" 2>/dev/null) || exit 1
  [ "\${pid:-1}" -gt 1 ] || exit 1
  case "$(cat "/proc/$pid/comm")" in sshd|sshd-session) echo "$pid"; exit 0 ;; esac
done
exit 1`
    const found = await this.exec('bash -s', {
      input: script,
      timeoutMs: 10_000,
      label: 'find the server process',
    }).catch(() => undefined)
    const pid = found?.stdout.trim() ?? ''
    // A failed exec, another exit code or anything but one to ten digits counts as not found.
    return found?.exitCode === 0 && /^\d{1,10}$/.test(pid) ? pid : undefined
  }
}

/** Opens a channel. One that comes too late is closed at once. */
function inTime<Channel extends { destroy(): unknown }>(
  limitMs: number,
  tooLate: string,
  open: (answer: (error: Error | undefined, channel: Channel) => void) => unknown,
): Promise<Channel> {
  return new Promise((resolve, reject) => {
    let isLate = false
    const late = limitMs
      ? setTimeout(() => {
          isLate = true
          reject(new SshError('SSH_EXEC_FAILED', tooLate))
        }, limitMs).unref()
      : undefined
    // If open throws, as #requireClient does without a connection, the promise rejects, because
    // this runs inside its executor.
    open((error, channel) => {
      clearTimeout(late)
      if (error) reject(error)
      else if (isLate) channel.destroy()
      else resolve(channel)
    })
  })
}
