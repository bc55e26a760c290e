import { execFile } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { promisify } from 'node:util'
import type { JsonRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../../foundation/errorCode'
import type { Logger } from '../../../foundation/types'
import type { UsageReport } from '../../../providers'
import type { OfferedSkill } from '../../../skills/types'
import type { Environment } from '../../environment'
import type { AgentDeps } from '../../types'
import { markOfLogin } from '../credentials'
import { codexEnvironment } from '../environment'
import { quietGitVariables } from '../folderGit'
import { type CodexHomes, userFolder } from '../homes'
import { parseCodexLimits } from '../subscriptionUsage'
import { isLastingRefusal } from './appServerClient'
import { AppServerHost } from './appServerHost'
import { startAppServer } from './process'

/** Conversations on the user's own login share a process, and so do all others, whose models the proxy serves. */
export type HostKey = 'models' | 'own-login'

export interface HostLease {
  readonly host: AppServerHost
  /** What the user has set in their own home, for a thread that runs in another one. */
  readonly userSettings: JsonRecord
  /** The folders of skills that no thread gets. */
  readonly skillsOff: readonly string[]
  /** The user has logged in or out since the process began. */
  isOutdated(): boolean
  /** OpenAI has refused the login. */
  noteLoginRefused(reason: string): void
  release(): void
  /** This very process no longer answers about a thread. It ends once the others have done their work there. */
  replace(reason: string, hangingThread: string): void
  /** The thread hangs in a process that still works for others, and keeps its record locked. */
  hangsElsewhere(threadId: string): boolean
}

export interface CodexHosts {
  /**
   * A running process. It lives on as long as somebody has a lease on it, and a while longer. Whoever only asks about the
   * login does without the skills: finding them takes time.
   */
  lease(key: HostKey, options?: { readonly skillsIn?: string }): Promise<HostLease>
  /** Others, for conversations of another computer: their commands run and their files lie where this leads. */
  elsewhere(execAddress: string): CodexHosts
  /** The home of all conversations whose models the proxy serves. */
  readonly appHome: string
  /** Runs the program there for what it prints. */
  runCodex(args: readonly string[]): Promise<string>
  /** Where the program lies, with those that it brings along. */
  programFolder(): Promise<string>
  /** The home folder of the user. */
  userFolder(): Promise<string>
  /** Where the user's own settings lie. */
  userHome(): Promise<string>
  /** Codex has been used with this home before. A process would make one. */
  hasHome(key: HostKey): Promise<boolean>
  /** Another login is stored. What runs ends with the one that it began with, and all that follows gets the new one. */
  replaceLogin(): void
  dispose(): Promise<void>
}

export interface CodexHostsOptions
  extends Pick<AgentDeps, 'environment' | 'networkEnvironment' | 'registerProcess'>,
    Partial<Pick<AgentDeps, 'findSkills'>> {
  readonly binary: () => Promise<string>
  readonly homes: CodexHomes
  readonly execAddress?: string
  readonly log: Logger
  readonly onAuthInvalidated?: (reason: string) => void
  /** Somebody else is logged in than in the process before, maybe since a terminal. */
  readonly onLoginChanged?: () => void
  readonly onUsage?: (report: UsageReport) => void
}

const IDLE_LIMIT_MS = 60_000
const IDLE_INTERVAL_MS = 500
const OUTPUT_LIMIT_MS = 15_000
const MAX_OUTPUT_BYTES = 32 * 1024 * 1024

/** Codex tries for ever to reach a model that isn't there, and asks the user only while it plans, unless it is told so. */
export const FEATURES = { unbounded_connection_retries: false, default_mode_request_user_input: true }
const ARGS = Object.entries(FEATURES).flatMap(([name, isOn]) => [isOn ? '--enable' : '--disable', name])

/** Codex makes the folder itself whenever it is asked for its version. */
const SIGNS_OF_USE = ['auth.json', 'config.toml', 'sessions']

interface Entry {
  readonly key: HostKey
  readonly host: AppServerHost
  leases: number
  readonly hangingThreads: Set<string>
  /** The folders of those that it was told of. */
  skills?: string
  /** Of the login that the process began with. */
  login?: string | undefined
  idleTimer?: NodeJS.Timeout
}

/** Codex finds them beside those of the user. Nothing is written into the user's folders. */
async function offerSkills(entry: Entry, skills: readonly OfferedSkill[]): Promise<void> {
  const extraRoots = skills.map(({ folder }) => folder)
  const told = extraRoots.join('\n')
  if (entry.skills === told) return
  await entry.host.request('skills/extraRoots/set', { extraRoots })
  entry.skills = told
}

export function createCodexHosts(options: CodexHostsOptions): CodexHosts {
  const { homes, log } = options
  /** Those that new conversations get. */
  const current = new Map<HostKey, Entry>()
  const running = new Set<Entry>()
  /** Until a process is gone it keeps the threads that it has written to. */
  const retirements = new Map<HostKey, Promise<unknown>>()
  let lastLogin: string | undefined
  let isDisposed = false

  const homeOf = (key: HostKey, environment: Environment) =>
    key === 'own-login' ? homes.ofUser(environment) : homes.forModels

  async function startTransport(entry: Entry) {
    const { key } = entry
    await retirements.get(key)
    const [file, environment] = await Promise.all([options.binary(), options.environment()])
    const home = homeOf(key, environment)
    const network = await options.networkEnvironment()
    if (isDisposed) throw new DOMException('aborted', 'AbortError')
    if (key === 'own-login') noteLogin(entry, markOfLogin(home))
    return startAppServer({
      file,
      args: ARGS,
      env: {
        ...codexEnvironment({ ...environment, ...network }, home),
        ...quietGitVariables(homes.forModels, environment),
        ...(options.execAddress && { CODEX_EXEC_SERVER_URL: options.execAddress }),
      },
      cwd: os.homedir(),
      hostKey: key,
      registerProcess: options.registerProcess,
    })
  }

  function noteLogin(entry: Entry, login: string | undefined): void {
    entry.login = login
    if (login && lastLogin && login !== lastLogin) options.onLoginChanged?.()
    lastLogin = login ?? lastLogin
  }

  function create(key: HostKey): Entry {
    const host = new AppServerHost({
      startTransport: () => startTransport(entry),
      log,
      ...(key === 'own-login' && {
        ...(options.onAuthInvalidated && { onAuthInvalidated: options.onAuthInvalidated }),
        onAccount(method, { rateLimits }) {
          if (method === 'account/rateLimits/updated') options.onUsage?.(parseCodexLimits([rateLimits]))
        },
      }),
      onEnd() {
        clearTimeout(entry.idleTimer)
        running.delete(entry)
        if (current.get(key) === entry) current.delete(key)
      },
    })
    const entry: Entry = { key, host, leases: 0, hangingThreads: new Set() }
    running.add(entry)
    current.set(key, entry)
    return entry
  }

  function retire({ key, host }: Entry, reason: string): Promise<void> {
    const retired = host.retire(reason)
    retirements.set(key, Promise.allSettled([retirements.get(key), retired]))
    return retired
  }

  /** Conversations in the middle of a turn finish it there. */
  function replace(entry: Entry, reason = 'the login has changed'): void {
    log.info('the next turns of Codex begin in another process', { reason })
    if (current.get(entry.key) === entry) current.delete(entry.key)
    if (!entry.leases) void retire(entry, reason)
  }

  /** Idle conversations may keep it for days, and with it what hangs there. */
  async function replaceWhenIdle(entry: Entry, reason: string): Promise<void> {
    replace(entry, reason)
    while (!entry.host.isRetired && entry.leases > entry.host.idleThreads)
      await wait(IDLE_INTERVAL_MS, undefined, { ref: false })
    await retire(entry, reason)
  }

  function hasOldLogin({ login }: Entry, home: string): boolean {
    const now = login && markOfLogin(home)
    return now !== undefined && now !== login
  }

  return {
    async lease(key, { skillsIn } = {}) {
      const environment = await options.environment()
      const home = homeOf(key, environment)
      const userSettings = key === 'models' ? await homes.prepareForModels(environment) : {}
      if (isDisposed) throw new Error('Codex has ended.')
      const former = current.get(key)
      if (former && hasOldLogin(former, home)) replace(former)
      const entry = current.get(key) ?? create(key)
      clearTimeout(entry.idleTimer)
      entry.leases += 1
      let isReleased = false
      const release = () => {
        if (isReleased) return
        isReleased = true
        entry.leases -= 1
        if (entry.leases || entry.host.isRetired) return
        if (current.get(key) !== entry) return void retire(entry, 'replaced')
        entry.idleTimer = setTimeout(() => void retire(entry, 'idle'), IDLE_LIMIT_MS).unref()
      }
      try {
        await entry.host.ensureStarted()
        const skills = skillsIn === undefined ? undefined : await options.findSkills?.(skillsIn)
        if (skills) {
          await offerSkills(entry, skills.skills).catch((error) =>
            log.warn('Codex goes on without the skills of the app', { error: errorText(error) }),
          )
        }
        return {
          host: entry.host,
          userSettings,
          skillsOff: skills?.switchedOff ?? [],
          release,
          isOutdated: () => current.get(key) !== entry || hasOldLogin(entry, home),
          noteLoginRefused(reason) {
            if (key !== 'own-login') return
            // The user may log in anew, as the same person.
            if (current.get(key) === entry) replace(entry)
            if (isLastingRefusal(reason)) options.onAuthInvalidated?.(reason)
          },
          replace(reason, hangingThread) {
            entry.hangingThreads.add(hangingThread)
            void replaceWhenIdle(entry, reason)
          },
          // A process with another home has no record of the thread to copy.
          hangsElsewhere: (threadId) =>
            [...running].some((other) => other !== entry && other.key === key && other.hangingThreads.has(threadId)),
        }
      } catch (error) {
        release()
        throw error
      }
    },
    elsewhere: (execAddress) => createCodexHosts({ ...options, homes: homes.forDevices, execAddress }),
    appHome: homes.forModels,
    async runCodex(args) {
      const [file, environment] = await Promise.all([options.binary(), options.environment()])
      const env = codexEnvironment(environment, homes.forModels)
      const limits = { timeout: OUTPUT_LIMIT_MS, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true }
      return (await promisify(execFile)(file, [...args], { env, ...limits })).stdout
    },
    programFolder: async () => path.resolve(await options.binary(), '../..'),
    userFolder: async () => userFolder(await options.environment()),
    userHome: async () => homes.ofUser(await options.environment()),
    async hasHome(key) {
      const home = homeOf(key, await options.environment())
      return SIGNS_OF_USE.some((name) => fs.existsSync(path.join(home, name)))
    },
    replaceLogin() {
      const entry = current.get('own-login')
      if (entry) replace(entry)
    },
    async dispose() {
      isDisposed = true
      await Promise.allSettled([...running].map((entry) => retire(entry, 'dispose')))
    },
  }
}
