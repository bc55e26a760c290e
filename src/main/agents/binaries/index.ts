import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { isWithin } from '@marnu/host-files/places'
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
import { PiReleases } from './piReleases'
import { ProgressNormalizer } from './progress'
import { renameWithTransientRetry } from './renameWithTransientRetry'
import { findSystemBinary, type SystemInstallation, supportsPin } from './systemInstallation'
import { byVersion, probeVersion, VERSION_LIMIT_MS } from './versions'

export { launchOf } from './versions'

export interface AgentBinariesOptions {
  readonly userDataDir: string
  /** The root of the app. Packages of agents that were installed with it are used where they lie. */
  readonly appDir: string
  readonly fetch: typeof globalThis.fetch
  /** What the programs are asked for their version with. */
  readonly environment: () => Promise<Readonly<Record<string, string>>>
  readonly onProgress?: (kind: AgentKind, percent: number) => void
  /** An installation has ended, whoever wanted it. */
  readonly onEnd?: (kind: AgentKind, error?: unknown) => void
  readonly machine?: Machine
  readonly pins?: Pins
  /** How long an installation of the user may take to tell its version. */
  readonly versionLimitMs?: number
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
  /** Fetches the newest version that this app works with, beside an older one. */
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
/** An installation that has just come a long way is not given up because the computer is busy. */
const TRIAL_LIMIT_MS = 3 * 60_000
const PARALLEL_DOWNLOADS = 8

export function createAgentBinaries(options: AgentBinariesOptions): AgentBinaries {
  const { userDataDir, appDir, environment, onProgress, pins = PINS, versionLimitMs = VERSION_LIMIT_MS } = options
  const machine = options.machine ?? thisMachine()
  const log = createLogger('agent-binaries')
  const disposal = new AbortController()
  const ready = new Map<AgentKind, string>()
  /** All that were ready since the start: a session may still run one of them. */
  const wereReady = new Set<string>()
  /** The user's own installations, each looked for once. */
  const own = new Map<AgentKind, ReturnType<typeof findSystemBinary>>()
  const installing = new Map<AgentKind, Promise<string>>()
  const versions = new Map<string, string>()
  const piReleases = new PiReleases({ pinned: pins.pi.version, environment, signal: disposal.signal })
  /** The others come in the version that the app was made for. Nothing when it can't be told. */
  const latestOf = async (kind: AgentKind) =>
    kind === 'pi'
      ? piReleases.latest().catch((error) => log.warn('could not look for a newer pi', { error: errorText(error) }))
      : pins[kind].version
  const lastKnown = (kind: AgentKind) => (kind === 'pi' ? piReleases.known : pins[kind].version)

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
      // An older one doesn't know everything that this version of the app says to it, and one that came with a newer app
      // can speak otherwise.
      const fitting = fs
        .readdirSync(installDir(kind))
        .filter((version) => supportsPin(kind, version, pins[kind].version))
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

  function setReady(kind: AgentKind, binaryPath: string | undefined): AgentBinaryStatus {
    if (!binaryPath) {
      ready.delete(kind)
      return { binaryReady: false }
    }
    ready.set(kind, binaryPath)
    wereReady.add(binaryPath)
    return { binaryReady: true, binaryPath }
  }

  function getStatus(kind: AgentKind): AgentBinaryStatus {
    const known = ready.get(kind)
    if (known && isRunnable(known)) return { binaryReady: true, binaryPath: known }
    return setReady(kind, findOurs(kind)?.binaryPath)
  }

  function findOurs(kind: AgentKind): Installed | undefined {
    const shipped = path.join(programPath(kind, path.join(appDir, mainFolder(kind)), machine))
    return isRunnable(shipped) ? { version: pins[kind].version, binaryPath: shipped } : findInstalled(kind)
  }

  async function find(kind: AgentKind): Promise<AgentBinaryStatus> {
    const usersOwn = await findOwn(kind)
    const ours = findOurs(kind)
    // The user keeps it up to date, and knows it from the terminal.
    if (!usersOwn || (ours && byVersion(usersOwn.version ?? '', ours.version) <= 0)) {
      return setReady(kind, ours?.binaryPath)
    }
    if (ready.get(kind) !== usersOwn.binaryPath) log.info('using the installed agent', { kind, ...usersOwn })
    return setReady(kind, usersOwn.binaryPath)
  }

  async function findOwn(kind: AgentKind): Promise<SystemInstallation | undefined> {
    const search = own.get(kind) ?? lookForOwn(kind)
    own.set(kind, search)
    const found = await search
    const usable = found && isRunnable(found.binaryPath) ? found : undefined
    // Whoever has no other may install one at any time, and the computer may have more time by then.
    if (!usable?.version && !findOurs(kind)) own.delete(kind)
    return usable
  }

  async function lookForOwn(kind: AgentKind) {
    const { signal } = disposal
    const probe = { env: await environment(), signal, limitMs: versionLimitMs }
    const found = await findSystemBinary(kind, pins[kind].version, probe)
    if (found?.version) versions.set(found.binaryPath, found.version)
    return found
  }

  function installOnce(kind: AgentKind, findVersion: () => Promise<string>): Promise<string> {
    const running = installing.get(kind)
    if (running) return running
    const work = findVersion()
      .then((version) => install(kind, version))
      .finally(() => installing.delete(kind))
    installing.set(kind, work)
    work.then(
      () => options.onEnd?.(kind),
      (error) => options.onEnd?.(kind, error),
    )
    return work
  }

  async function install(kind: AgentKind, version: string): Promise<string> {
    const root = installDir(kind)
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
        await removeLeftovers(root, [findInstalled(kind)?.binaryPath, ...wereReady])
        const temporary = path.join(root, `.${version}.${randomUUID()}.tmp`)
        try {
          if (version === pins[kind].version) await fetchPackages(kind, temporary, signal)
          else await piReleases.fetch(version, temporary, nodeForPi(), signal)
          await verify(programIn(kind, temporary), version, signal)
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
    setReady(kind, binaryPath)
    versions.set(binaryPath, version)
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

  const nodeForPi = () =>
    packagesFor(pins.pi, machine).flatMap(([folder, wanted]) =>
      folder in (pins.pi.node?.packages ?? {}) ? [wanted] : [],
    )

  async function verify(program: string, version: string, signal: AbortSignal): Promise<void> {
    if (machine.platform !== 'win32') fs.chmodSync(program, 0o755)
    const found = await probeVersion(program, { env: await environment(), signal, limitMs: TRIAL_LIMIT_MS })
    if (found !== version) throw new Error(`${version} was downloaded but failed version verification`)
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
    update: (kind) => installOnce(kind, async () => (await latestOf(kind)) ?? lastKnown(kind)),
    async ensure(kind) {
      const { binaryPath } = await find(kind)
      if (binaryPath) return binaryPath
      return installOnce(kind, async () => pins[kind].version).catch((cause) => {
        throw new Error(`the program could not be fetched: ${errorText(cause)}`, { cause })
      })
    },
    async binaryVersion(kind, { checkLatest = false, bypassCache = checkLatest } = {}) {
      const local = await localVersion(kind, bypassCache)
      const latest = checkLatest ? await latestOf(kind) : undefined
      const latestCheckFailed = checkLatest && !latest
      const latestVersion = checkLatest ? (latest ?? lastKnown(kind)) : null
      const updateAvailable = Boolean(
        latestVersion &&
          local.version &&
          local.version !== latestVersion &&
          !supportsPin(kind, local.version, latestVersion),
      )
      return { ...local, latestVersion, updateAvailable, latestCheckFailed }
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

/** Of installations that were broken off, and versions that have had their day. The caller holds the lock. */
async function removeLeftovers(root: string, inUse: readonly (string | undefined)[]): Promise<void> {
  for (const name of fs.readdirSync(root)) {
    const folder = path.join(root, name)
    if (!/^\d|\.tmp$/.test(name) || inUse.some((program) => program && isWithin(folder, program))) continue
    await fs.promises.rm(folder, { recursive: true, force: true }).catch(() => {
      // On Windows a program that still runs keeps its files. The next installation tries again.
    })
  }
}
