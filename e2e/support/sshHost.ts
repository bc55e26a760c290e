import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import net from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { createLogger } from '../../src/main/foundation/logger'
import { createHostKeys, createSshPool } from '../../src/main/remoteHosts/connection'
import type { SshHostConfig } from '../../src/main/remoteHosts/types'
import { freePort, until } from './host'

const SSHD = '/usr/sbin/sshd'

export interface SshHostOptions {
  /** Further lines of the server's settings. */
  readonly settings?: readonly string[]
  /** What commands there find in their environment. */
  readonly env?: Readonly<Record<string, string>>
}

/** A host that is reached by SSH: Debian's own server, with a home of its own, behind a line that a test can hold up. */
export interface SshHost {
  /** Where the line begins on this computer. */
  readonly port: number
  readonly user: string
  /** The home folder there. */
  readonly home: string
  /** The private key that the host accepts. */
  readonly identityFile: string
  /** The keys of the host as "known_hosts" writes them. */
  knownHosts(): string
  readonly line: SshLine
  /** Ends all connections, as a start of the computer would. */
  restart(options?: { readonly newKey?: boolean }): Promise<void>
  close(): Promise<void>
}

export interface SshLine {
  /** Nothing passes and nobody is told, as with a closed laptop. */
  freeze(): void
  thaw(): void
  /** Ends all connections, so that both sides hear of it. */
  cut(): void
  /** So long everything takes, each way. */
  delay(ms: number): void
}

/** `folder`: it holds all that belongs to the host, and lies outside of the temporary folder where Codex has to run. */
export async function startSshHost(folder: string, { settings = [], env = {} }: SshHostOptions = {}): Promise<SshHost> {
  const home = path.join(folder, 'home')
  fs.mkdirSync(home, { recursive: true })
  fs.mkdirSync('/run/sshd', { recursive: true })
  const place = (name: string) => path.join(folder, name)
  const makeKey = (name: string, type: string) => {
    fs.rmSync(place(name), { force: true })
    execFileSync('ssh-keygen', ['-q', '-t', type, '-N', '', '-C', 'test', '-f', place(name)])
  }
  makeKey('user', 'ed25519')
  makeKey('host-ed25519', 'ed25519')
  makeKey('host-rsa', 'rsa')
  const inner = await freePort()
  const config = [
    `ListenAddress 127.0.0.1:${inner}`,
    `HostKey ${place('host-ed25519')}`,
    `HostKey ${place('host-rsa')}`,
    `AuthorizedKeysFile ${place('user.pub')}`,
    'PidFile none',
    'StrictModes no',
    'UsePAM no',
    'PasswordAuthentication no',
    'PermitRootLogin yes',
    `Subsystem sftp internal-sftp -d ${home}`,
    // Of several such lines only the first counts.
    `SetEnv ${Object.entries({ HOME: home, ...env })
      .map(([name, value]) => `${name}=${value}`)
      .join(' ')}`,
    ...settings,
  ]
  fs.writeFileSync(place('config'), `${config.join('\n')}\n`)

  let server: ChildProcess | undefined
  const start = async () => {
    const env = { PATH: '/usr/sbin:/usr/bin:/sbin:/bin', HOME: home, LANG: 'C.UTF-8' }
    server = spawn(SSHD, ['-D', '-e', '-f', place('config')], { env, stdio: ['ignore', 'ignore', 'pipe'] })
    let said = ''
    server.stderr?.on('data', (text) => (said = (said + text).slice(-4000)))
    await until(
      'the SSH server',
      () => isListening(inner),
      10_000,
      () => said,
    )
  }
  await start()
  const line = await openLine(inner)
  const stop = async () => {
    line.cut()
    const ended = server && server.exitCode === null && once(server, 'exit')
    server?.kill('SIGKILL')
    await ended
  }
  return {
    port: line.port,
    user: os.userInfo().username,
    home,
    identityFile: place('user'),
    knownHosts: () =>
      ['host-ed25519', 'host-rsa']
        .map((name) => `[127.0.0.1]:${line.port} ${fs.readFileSync(place(`${name}.pub`), 'utf8').trim()}\n`)
        .join(''),
    line,
    async restart({ newKey = false } = {}) {
      await stop()
      if (newKey) for (const type of ['ed25519', 'rsa']) makeKey(`host-${type}`, type)
      await start()
    },
    async close() {
      await stop()
      line.close()
      for (const pid of processesWith(`HOME=${home}`)) endProcess(pid)
    },
  }
}

const isListening = (port: number): Promise<boolean> =>
  new Promise((resolve) => {
    const socket = net.connect(port, '127.0.0.1')
    socket.once('error', () => resolve(false))
    socket.once('data', () => {
      resolve(true)
      socket.destroy()
    })
  })

function endProcess(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL')
  } catch {
    // It has just ended.
  }
}

function processesWith(variable: string): number[] {
  return fs.readdirSync('/proc').flatMap((pid) => {
    if (!/^\d+$/.test(pid)) return []
    try {
      const environment = fs.readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0')
      return environment.includes(variable) ? [Number(pid)] : []
    } catch {
      return [] // It has just ended, or belongs to the system.
    }
  })
}

async function openLine(target: number) {
  const sockets = new Set<net.Socket>()
  let isFrozen = false
  let delayMs = 0
  const pass = (from: net.Socket, to: net.Socket) => {
    from.on('data', (bytes) => {
      if (!delayMs) return void to.write(bytes)
      setTimeout(() => to.destroyed || to.write(bytes), delayMs)
    })
  }
  const server = net.createServer((near) => {
    // What dials a computer that can't be reached hears nothing.
    const far = net.connect(target, '127.0.0.1')
    for (const [socket, other] of [
      [near, far],
      [far, near],
    ] as const) {
      socket.setNoDelay(true)
      sockets.add(socket)
      socket.on('error', () => socket.destroy())
      socket.on('close', () => {
        sockets.delete(socket)
        if (!isFrozen) other.destroy()
      })
      pass(socket, other)
      if (isFrozen) socket.pause()
    }
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const cut = () => {
    for (const socket of sockets) socket.destroy()
  }
  return {
    port: (server.address() as net.AddressInfo).port,
    freeze() {
      isFrozen = true
      for (const socket of sockets) socket.pause()
    },
    thaw() {
      isFrozen = false
      for (const socket of sockets) socket.resume()
    },
    cut,
    delay(ms: number) {
      delayMs = ms
    },
    close() {
      cut()
      server.close()
    },
  }
}

const PINS = path.resolve('src/main/agents/binaries')

/** Puts the agents of the tests where the app installs them, so that no test has to wait for that. */
export function linkAgents({ home }: SshHost): void {
  const tree = path.join(home, '.tovra-server/v1')
  const read = (file: string) => JSON.parse(fs.readFileSync(path.join(PINS, file), 'utf8'))
  const { version: nodeVersion } = read('pinnedNode.json')[`node_modules/node-linux-${process.arch}`]
  const pinned = read('pinnedPackages.json')
  const claude = `@anthropic-ai/claude-agent-sdk-linux-${process.arch}`
  const links = {
    [`node-${nodeVersion}`]: `e2e/agents/node_modules/node-linux-${process.arch}`,
    [`agents/claude-code-${pinned['claude-code'].version}`]: `node_modules/${claude}`,
    [`agents/pi-${pinned.pi.version}/node_modules`]: 'e2e/agents/node_modules',
  }
  fs.mkdirSync(path.join(tree, `agents/pi-${pinned.pi.version}`), { recursive: true, mode: 0o700 })
  fs.mkdirSync(path.join(tree, 'empty'))
  for (const [name, target] of Object.entries(links)) fs.symlinkSync(path.resolve(target), path.join(tree, name))
}

/** How the app finds the host: by the SSH configuration of its user, and with a key that is known already. */
export function knowHost({ port, user, identityFile, knownHosts }: SshHost, appHome: string): void {
  const lines = [
    'Host build',
    '  HostName 127.0.0.1',
    `  Port ${port}`,
    `  User ${user}`,
    `  IdentityFile ${identityFile}`,
  ]
  fs.mkdirSync(path.join(appHome, '.ssh'), { recursive: true, mode: 0o700 })
  fs.writeFileSync(path.join(appHome, '.ssh/config'), `${lines.join('\n')}\n`)
  fs.writeFileSync(path.join(appHome, 'data/ssh-known-hosts'), knownHosts())
}

/** Connections to this host alone, without the app. Its first key is taken unless the options say otherwise. */
export function connectionsTo(
  { port, user, identityFile }: SshHost,
  folder: string,
  { config, ...options }: Partial<Parameters<typeof createSshPool>[0]> & { config?: Partial<SshHostConfig> } = {},
) {
  const known: SshHostConfig = {
    ...{ id: 'build', alias: 'build', hostname: '127.0.0.1', port, user, identityFile },
    ...{ authMethod: 'key', source: 'test', managedByMarnu: false },
  }
  return createSshPool({
    readConfigs: async () => [{ ...known, ...config }],
    hostKeys: createHostKeys(path.join(folder, 'own_hosts'), { usersFiles: [] }),
    confirmFirstKey: async () => true,
    log: createLogger('test'),
    ...options,
  })
}
