import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { AgentBinaryVersion } from '@marnu/maker-shared/channels'
import { errorText } from '../../foundation/errorCode'
import { withCrossProcessLock } from '../../foundation/locks'
import { createLogger } from '../../foundation/logger'
import { timeLimit } from '../../foundation/timeLimit'
import { AGENT_FOLDERS } from '../shared/agentFolders'
import { extractPackage } from './extractPackage'
import { findPackageSource, type PackageSource } from './npmRegistry'
import { downloadPackage } from './packageDownload'
import { type Machine, PINS, type Pins, packagesFor, programPath, thisMachine } from './pins'
import { ProgressNormalizer } from './progress'
import { renameWithTransientRetry } from './renameWithTransientRetry'
import { findSystemBinary, supportsPin } from './systemInstallation'
import { byVersion, probeVersion } from './versions'

export { launchOf } from './versions'

export interface AgentBinariesOptions {
  readonly userDataDir: string
  /** The root of the app. Packages of agents that were installed with it are used where they lie. */
  readonly appDir: string
  readonly fetch: typeof globalThis.fetch
  /** What the programs are asked for their version with. */
  readonly environment: () => Promise<Readonly<Record<string, string>>>
  readonly onProgress?: (kind: AgentKind, percent: number) => void
  readonly machine?: Machine
  readonly pins?: Pins
}

type AgentBinaryStatus =
  | { readonly binaryReady: true; readonly binaryPath: string }
  | { readonly binaryReady: false; readonly binaryPath?: undefined }

export interface AgentBinaries {
  /** Whether the agent could start at once. Cheap; looks at no program and fetches nothing. */
  getStatus(kind: AgentKind): AgentBinaryStatus
  /** Also looks for the user's own installation. */
  find(kind: AgentKind): Promise<AgentBinaryStatus>
  /** The agent's program. One that is missing is fetched; callers at the same time share that. */
  ensure(kind: AgentKind): Promise<string>
  /** Fetches the version that this app was made for, beside an older one. */
  update(kind: AgentKind): Promise<string>
  binaryVersion(
    kind: AgentKind,
    options?: { readonly checkLatest?: boolean; readonly bypassCache?: boolean },
  ): Promise<AgentBinaryVersion>
  dispose(): void
}

interface Installed {
  readonly version: string
  readonly binaryPath: string
}

const VERIFIED = '.verified'
const INSTALL_LIMIT_MS = 20 * 60_000
const PARALLEL_DOWNLOADS = 8

export function createAgentBinaries(options: AgentBinariesOptions): AgentBinaries {
  const { userDataDir, appDir, environment, onProgress, pins = PINS } = options
  const machine = options.machine ?? thisMachine()
  const log = createLogger('agent-binaries')
  const disposal = new AbortController()
  const ready = new Map<AgentKind, string>()
  /** The user's own installations, each looked for once. */
  const own = new Map<AgentKind, ReturnType<typeof findSystemBinary>>()
  const installing = new Map<AgentKind, Promise<string>>()
  const versions = new Map<string, string>()

  const installDir = (kind: AgentKind) => path.join(userDataDir, AGENT_FOLDERS[kind][0])

  /** Agents of one package lie in their version's folder itself; pi needs its neighbours around it. */
  function programIn(kind: AgentKind, versionDir: string): string {
    return path.join(programPath(kind, kind === 'pi' ? path.join(versionDir, mainFolder('pi')) : versionDir, machine))
  }

  function mainFolder(kind: AgentKind): string {
    if (kind === 'pi') return 'node_modules/@earendil-works/pi-coding-agent'
    return packagesFor(pins[kind], machine)[0]?.[0] ?? ''
  }

  function findInstalled(kind: AgentKind): Installed | undefined {
    try {
      // An older one doesn't know everything that this version of the app says to it.
      const fitting = fs.readdirSync(installDir(kind)).filter((version) => byVersion(version, pins[kind].version) >= 0)
      return fitting
        .sort(byVersion)
        .reverse()
        .filter((version) => fs.existsSync(path.join(installDir(kind), version, VERIFIED)))
        .map((version) => ({ version, binaryPath: programIn(kind, path.join(installDir(kind), version)) }))
        .find(({ binaryPath }) => isRunnable(binaryPath))
    } catch {
      return undefined // Nothing was installed yet.
    }
  }

  function getStatus(kind: AgentKind): AgentBinaryStatus {
    const known = ready.get(kind)
    if (known && isRunnable(known)) return { binaryReady: true, binaryPath: known }
    ready.delete(kind)
    const found = findOurs(kind)
    if (!found) return { binaryReady: false }
    ready.set(kind, found.binaryPath)
    return { binaryReady: true, binaryPath: found.binaryPath }
  }

  function findOurs(kind: AgentKind): Installed | undefined {
    const shipped = path.join(programPath(kind, path.join(appDir, mainFolder(kind)), machine))
    return isRunnable(shipped) ? { version: pins[kind].version, binaryPath: shipped } : findInstalled(kind)
  }

  async function find(kind: AgentKind): Promise<AgentBinaryStatus> {
    const usersOwn = await findOwn(kind)
    const ours = findOurs(kind)
    // The user keeps it up to date, and knows it from the terminal.
    if (!usersOwn || (ours && byVersion(usersOwn.version, ours.version) <= 0)) return getStatus(kind)
    if (ready.get(kind) !== usersOwn.binaryPath) log.info('using the installed agent', { kind, ...usersOwn })
    ready.set(kind, usersOwn.binaryPath)
    return { binaryReady: true, binaryPath: usersOwn.binaryPath }
  }

  async function findOwn(kind: AgentKind): Promise<Installed | undefined> {
    const search = own.get(kind) ?? lookForOwn(kind)
    own.set(kind, search)
    const found = await search
    if (found && isRunnable(found.binaryPath)) return found
    // Whoever has no other may install one at any time.
    if (!findOurs(kind)) own.delete(kind)
    return undefined
  }

  const lookForOwn = async (kind: AgentKind) =>
    findSystemBinary(kind, pins[kind].version, { env: await environment(), signal: disposal.signal })

  function update(kind: AgentKind): Promise<string> {
    const running = installing.get(kind)
    if (running) return running
    const work = install(kind).finally(() => installing.delete(kind))
    installing.set(kind, work)
    return work
  }

  async function install(kind: AgentKind): Promise<string> {
    const root = installDir(kind)
    const { version } = pins[kind]
    const final = path.join(root, version)
    const signal = AbortSignal.any([disposal.signal, timeLimit(INSTALL_LIMIT_MS)])
    fs.mkdirSync(root, { recursive: true })
    const lock = { label: `${kind} installation`, waitMs: INSTALL_LIMIT_MS }
    const binaryPath = await withCrossProcessLock(
      path.join(root, '.install.lock'),
      lock,
      async ({ held }) => {
        if (!held) throw new Error(`${kind} install cancelled`)
        const program = programIn(kind, final)
        // Another instance may have been faster.
        if (fs.existsSync(path.join(final, VERIFIED)) && isRunnable(program)) return program
        removeLeftovers(root)
        const temporary = path.join(root, `.${version}.${randomUUID()}.tmp`)
        try {
          await fetchPackages(kind, temporary, signal)
          await verify(kind, programIn(kind, temporary), signal)
          fs.writeFileSync(path.join(temporary, VERIFIED), `${new Date().toISOString()}\n`)
          fs.rmSync(final, { recursive: true, force: true })
          await renameWithTransientRetry(temporary, final, { platform: machine.platform, signal })
        } finally {
          fs.rmSync(temporary, { recursive: true, force: true })
        }
        return program
      },
      signal,
    )
    ready.set(kind, binaryPath)
    log.info('installed an agent', { kind, version })
    return binaryPath
  }

  async function fetchPackages(kind: AgentKind, target: string, signal: AbortSignal): Promise<void> {
    const wanted = packagesFor(pins[kind], machine)
    if (!wanted.length) throw new Error(`${kind} ${pins[kind].version} is not available for this computer`)
    const progress = new ProgressNormalizer((percent) => onProgress?.(kind, percent))
    const parts = wanted.map(() => 0)
    const failure = new AbortController()
    const queue = [...wanted.entries()]
    fs.mkdirSync(target, { recursive: true })
    const env = await environment()
    const sources = new Map<string | undefined, Promise<PackageSource>>()
    /** All packages of a scope come from one place. */
    const sourceOf = (name: string) => {
      const scope = name.startsWith('@') ? name.split('/')[0] : ''
      const source = sources.get(scope) ?? findPackageSource(name, env, signal)
      sources.set(scope, source)
      return source
    }

    async function work(): Promise<void> {
      for (let next = queue.shift(); next; next = queue.shift()) {
        const [index, [folder, wantedPackage]] = next
        const archive = path.join(target, `.${index}.tgz`)
        await downloadPackage(wantedPackage, archive, {
          fetch: options.fetch,
          source: await sourceOf(wantedPackage.name),
          signal: AbortSignal.any([signal, failure.signal]),
          onProgress(part) {
            parts[index] = part
            // The last percent is the unpacking and the trial run.
            progress.handle((99 * parts.reduce((sum, one) => sum + one, 0)) / parts.length)
          },
        })
        await extractPackage(archive, kind === 'pi' ? path.join(target, folder) : target)
        fs.rmSync(archive)
      }
    }
    const workers = Array.from({ length: Math.min(PARALLEL_DOWNLOADS, wanted.length) }, work)
    try {
      await Promise.all(workers)
    } catch (error) {
      failure.abort()
      await Promise.allSettled(workers)
      throw error
    }
    progress.handle(100)
  }

  async function verify(kind: AgentKind, program: string, signal: AbortSignal): Promise<void> {
    const { version } = pins[kind]
    if (machine.platform !== 'win32') fs.chmodSync(program, 0o755)
    const found = await probeVersion(program, { env: await environment(), signal })
    if (found !== version) throw new Error(`${kind} ${version} downloaded but failed version verification`)
  }

  async function localVersion(kind: AgentKind, bypassCache: boolean) {
    const { binaryPath } = await find(kind)
    if (!binaryPath) return { kind, binaryPath: null, version: null, error: 'binary_not_ready' }
    const known = bypassCache ? undefined : versions.get(binaryPath)
    if (known) return { kind, binaryPath, version: known }
    try {
      const version = await probeVersion(binaryPath, { env: await environment() })
      versions.set(binaryPath, version)
      return { kind, binaryPath, version }
    } catch (error) {
      log.warn(`${kind} --version failed: ${errorText(error)}`)
      return { kind, binaryPath, version: null, error: errorText(error) }
    }
  }

  return {
    getStatus,
    find,
    update,
    async ensure(kind) {
      const { binaryPath } = await find(kind)
      if (binaryPath) return binaryPath
      return update(kind).catch((cause) => {
        throw new Error(`the program could not be fetched: ${errorText(cause)}`, { cause })
      })
    },
    async binaryVersion(kind, { checkLatest = false, bypassCache = checkLatest } = {}) {
      const local = await localVersion(kind, bypassCache)
      const latestVersion = checkLatest ? pins[kind].version : null
      const updateAvailable = Boolean(
        latestVersion &&
          local.version &&
          local.version !== latestVersion &&
          !supportsPin(kind, local.version, latestVersion),
      )
      return { ...local, latestVersion, updateAvailable, latestCheckFailed: false }
    },
    dispose: () => disposal.abort(),
  }
}

function isRunnable(file: string): boolean {
  try {
    // Scripts are run by Node and need no right of their own.
    fs.accessSync(file, /\.js$/.test(file) ? fs.constants.R_OK : fs.constants.X_OK)
    return fs.statSync(file).isFile()
  } catch {
    return false
  }
}

/** Of installations that were broken off. The caller holds the lock. */
function removeLeftovers(root: string): void {
  for (const name of fs.readdirSync(root)) {
    if (name.endsWith('.tmp')) fs.rmSync(path.join(root, name), { recursive: true, force: true })
  }
}
