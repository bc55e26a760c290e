import path from 'node:path'
import { BRAND_NAME } from '@marnu/maker-shared/brandIdentity'
import {
  type AgentBrowserHealth,
  type AgentBrowserState,
  agentBrowserChannels,
  BROWSER_BACKEND_KINDS,
  type BrowserBackendKind,
  type UserBrowserAccess,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Shell } from '../../shell/types'
import { requireBoolean, requireEnum, requireObject, requireString } from '../foundation/arguments'
import { errorText } from '../foundation/errorCode'
import type { OwnerWork } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import { askProgram } from '../foundation/shortPrograms'
import type { HostText, Logger } from '../foundation/types'
import { reclaimStaleProcessRoots } from './engine/artifacts'
import { artifactsDirOf } from './index'
import { createManagedBrowser, type ManagedBrowserOptions } from './managed'
import { startBrowserControlService } from './managed/controlService'
import { createCopiedLogins, removeUnfinishedCopies } from './managed/logins'
import type { AskSystem } from './managed/logins/defaultBrowser'
import { findDefaultProgram } from './managed/logins/sourceBrowser'
import { createBrowserSettings } from './settings'
import { type BrowserBackend, isOfUserBrowser } from './types'
import type { UserBrowser } from './userBrowser'
import { parseDevToolsAddress } from './userBrowser/address'

const SYSTEM_ANSWER_MS = 4_000

export interface BackendController extends Pick<BrowserBackend, 'kind' | 'call' | 'dispose'> {
  getCurrentBackendKind(): BrowserBackendKind
  setActiveBrowserBackendKind(kind: BrowserBackendKind): Promise<BrowserBackendKind>
}

export interface BackendControllerOptions {
  /** The tabs beside the conversations. */
  readonly embedded: () => Promise<Pick<BrowserBackend, 'call'>>
  readonly t: HostText
  readonly projects: ManagedBrowserOptions['projects']
  readonly shell: Pick<
    Shell,
    'startHelper' | 'browserProgram' | 'bridge' | 'opener' | 'paths' | 'facts' | 'dialogs' | 'windows'
  >
  readonly router: Pick<Router, 'serve'>
  /** Whose browser it is. */
  readonly owner: Pick<OwnerWork, 'push'>
  /** The owner's folder for it. */
  readonly dir: string
  /** What agents reach of the user's own has changed. */
  readonly onAccessChanged: () => void
  readonly resolveProxy: (url: string) => Promise<string | null>
  readonly env: Readonly<Record<string, string | undefined>>
  readonly log: Logger
}

/** The one way to the browser that agents use, whichever that is. The user chooses it in the settings. */
export function createBackendController(options: BackendControllerOptions): BackendController {
  const { embedded, shell, router, owner, dir, resolveProxy, onAccessChanged, env, t, projects, log } = options
  const { platform } = shell.facts
  const settings = createBrowserSettings(dir, log)
  const tellChange = () => owner.push(agentBrowserChannels.agentBrowser.onChanged, undefined)
  const around = { platform, home: shell.paths.home, env }
  const ask: AskSystem = async (file, args) =>
    (await askProgram.call({ file, args, env, timeoutMs: SYSTEM_ANSWER_MS })).stdout
  const logins = createCopiedLogins({
    ...{ dir, workersDir: shell.paths.workers, profileName: BRAND_NAME, around, ask },
  })
  const managed = createManagedBrowser({
    ...{ shell, dir, logins, resolveProxy, env, platform, t, projects, log, onChange: tellChange },
    usesCopiedLogins: () => settings.read().useRealProfile,
    findDefaultBrowser: () => findDefaultProgram(around, ask),
  })
  const kind = () => settings.read().kind
  let userBrowser: Promise<UserBrowser> | undefined
  const loadUserBrowser = async () => {
    const [{ createUserBrowser }, { findUserBrowser }] = await Promise.all([
      import('./userBrowser'),
      import('./userBrowser/find'),
    ])
    return createUserBrowser({
      isAllowed: () => settings.read().userBrowser.enabled,
      async find() {
        const { address } = settings.read().userBrowser
        return address ? { browserUrl: address } : findUserBrowser(around, ask)
      },
      filesDir: path.join(artifactsDirOf(dir), 'user'),
      attachedDir: projects.attachedDir,
      log,
    })
  }
  // An app that was killed has told nobody. Whoever wants the browser waits until that is put in order.
  managed
    .whileStopped(async () => {
      await managed.endLeftOvers()
      await removeUnfinishedCopies(dir, settings.read().useRealProfile)
      await reclaimStaleProcessRoots(path.dirname(artifactsDirOf(dir)))
    })
    .catch((error) => log.warn('something is left of an earlier agent browser', { error: errorText(error) }))

  /** The copy changes only while nobody works with it. */
  const changeLogins = <T>(work: () => Promise<T>): Promise<T> => {
    let hasStopped = false
    const begun = managed.whileStopped(() => {
      hasStopped = true
      return work()
    })
    return begun.catch((error) => {
      if (hasStopped) throw error
      log.warn('the agent browser does not stop', { error: errorText(error) })
      return throwIpcError('STOP_FAILED', 'Could not stop the agent browser before changing copied logins.')
    })
  }

  async function setKind(wanted: BrowserBackendKind): Promise<BrowserBackendKind> {
    if (wanted === kind()) return wanted
    settings.write('kind', wanted)
    // Nobody steers it any more.
    if (wanted !== 'external') await managed.stop()
    tellChange()
    return kind()
  }

  async function setUseRealProfile(enabled: boolean): Promise<boolean> {
    if (enabled && kind() !== 'external') {
      throwIpcError('PRECONDITION_FAILED', 'only the browser with its own window can use copied logins')
    }
    await changeLogins(async () => {
      if (enabled) await logins.copy()
      settings.write('useRealProfile', enabled)
      if (!enabled) await logins.remove()
    })
    tellChange()
    onAccessChanged()
    return enabled
  }

  async function setUserBrowser(enabled: boolean, wanted: string): Promise<UserBrowserAccess> {
    const address = wanted.trim() && parseDevToolsAddress(wanted)
    if (address === undefined) throwIpcError('INVALID_PARAMS', 'this is no address of a browser on this computer')
    settings.write('userBrowser', { enabled, address })
    // Whoever is there has to ask anew.
    await (await userBrowser)?.leave()
    tellChange()
    onAccessChanged()
    return { enabled, address }
  }

  async function readState(): Promise<AgentBrowserState> {
    // The system takes its time to say which browser the user has: only where its logins can be copied is it asked.
    const isExternal = kind() === 'external'
    const [source, copy] = await Promise.all([isExternal ? logins.sourceName() : null, logins.readNote()])
    const { useRealProfile, userBrowser: access } = settings.read()
    return {
      ...{ active: kind(), useRealProfile, source, isRunning: managed.state().isRunning, userBrowser: access },
      copiedAt: (useRealProfile && copy?.copiedAt) || null,
      isCopyPartial: useRealProfile && Boolean(copy?.warnings.length),
    }
  }

  async function readHealth(): Promise<AgentBrowserHealth> {
    const program = await shell.browserProgram().catch(() => null) // its text names a setting of the whole app
    if (program === null) return { status: 'no-browser' }
    const { lastError, isProxyRefusing, headless } = managed.state()
    if (kind() !== 'external') return { status: 'ready' }
    if (lastError !== undefined) return { status: 'failed', message: lastError }
    if (isProxyRefusing) return { status: 'proxy-refused' }
    return { status: headless ? 'no-window' : 'ready' }
  }

  const control = startBrowserControlService({ env, dir, call: managed.call, log }).catch((error) => {
    log.error('the browser control service does not run', { error: errorText(error) })
  })

  const stopServing = router.serve(agentBrowserChannels, {
    agentBrowser: {
      getState: readState,
      async setKind(_, payload) {
        const wanted = requireEnum(requireObject(payload, 'set-kind payload').kind, BROWSER_BACKEND_KINDS, 'kind')
        return { ok: true, active: await setKind(wanted) }
      },
      async setUseRealProfile(_, payload) {
        const { enabled } = requireObject(payload, 'set-use-real-profile payload')
        return { ok: true, enabled: await setUseRealProfile(requireBoolean(enabled, 'enabled')) }
      },
      async setUserBrowser(_, payload) {
        const { enabled, address } = requireObject(payload, 'set-user-browser payload')
        const text = requireString(address, 'address', { maxLength: 200, allowEmpty: true })
        return setUserBrowser(requireBoolean(enabled, 'enabled'), text)
      },
      async reset() {
        await changeLogins(async () => {
          settings.reset()
          await logins.remove()
        })
        await (await userBrowser)?.leave()
        onAccessChanged()
        await managed.resetProfile()
        return { ok: true, active: kind() }
      },
      getHealth: readHealth,
      async recover() {
        await changeLogins(async () => {
          managed.forgetFailures()
          if (settings.read().useRealProfile) await logins.copy()
        })
        tellChange()
        return readHealth()
      },
      probeSourceRead: () => logins.probe(),
    },
  })

  return {
    get kind() {
      return kind()
    },
    getCurrentBackendKind: kind,
    setActiveBrowserBackendKind: setKind,
    async call(request, caller) {
      if (isOfUserBrowser(request)) {
        userBrowser ??= loadUserBrowser().catch((error) => {
          userBrowser = undefined // the next one tries it anew
          throw error
        })
        return (await userBrowser).call(request, caller)
      }
      return (kind() === 'external' ? managed : await embedded()).call(request, caller)
    },
    async dispose() {
      stopServing()
      void control.then((service) => service?.close())
      await Promise.all([managed.dispose(), userBrowser?.then((one) => one.dispose())])
    },
  }
}
