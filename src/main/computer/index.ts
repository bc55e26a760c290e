import fs from 'node:fs/promises'
import path from 'node:path'
import { endProcessGroup } from '@marnu/host-files/processes'
import {
  type AtContextCatalog,
  computerChannels,
  type DriverInstallation,
  referenceChannels,
} from '@marnu/maker-shared/channels'
import { createHook, type Hook } from '@marnu/maker-shared/hook'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { type JsonRecord, recordOf, recordsIn } from '@marnu/maker-shared/records'
import type { Shell } from '../../shell/types'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import type { Network } from '../foundation/network'
import type { Router } from '../foundation/router'
import { createStops } from '../foundation/stops'
import { type AccessOptions, getComputerMcpDeps } from './access'
import { createDaemon } from './driver/daemon'
import { createPermissionGrant } from './driver/grant'
import { createPermissionProbe } from './driver/permissions'
import { runProcess } from './driver/process'
import { findDriver, findDriverApp } from './driver/program'
import type { DriverSessions } from './driver/sessions'
import { createDriverStatus } from './driver/status'
import { createPermissionGuide } from './guide'
import { createDragState } from './guide/dragState'
import { buildMacComputerPermissionGuideHelperBinary, startNativeCoach } from './guide/nativeCoach'
import { parseComputerPermissionGrantRequest } from './guide/panes'
import { createSwitchLocator } from './guide/switchLocator'
import { createInstaller } from './install/installer'
import { createDriverUpdates } from './install/updates'
import { createOwnWindows } from './ownWindows'
import { type ComputerAccess, type ComputerCaller, ComputerDriverError, type InputTarget } from './types'
import {
  listAtBrowserTabs,
  type OpenPage,
  parseAtContextCatalogRequest,
  readAtDesktopWindows,
} from './windows/atContext'
import { enrichWindows } from './windows/enrich'
import { filterEnrichedWindows, type WindowFilter } from './windows/filter'
import { createMentionedWindows } from './windows/mentions'
import { readProcessSnapshotUncached, workingDirOf } from './windows/processes'
import type { WindowListing } from './windows/types'
import { createWin32Windows } from './windows/win32'

const MAX_DETAIL_CHARS = 300
/** Why there is no version to install. */
const OBSTACLES = { ok: 'release-unavailable', failed: 'not-listed', unsupported: 'unsupported' } as const

export interface ComputerOptions {
  readonly shell: Pick<Shell, 'opener' | 'paths' | 'facts' | 'windows'>
  readonly router: Pick<Router, 'serve' | 'push'>
  readonly network: Pick<Network, 'fetch' | 'resolveProxy'>
  readonly userDataDir: string
  /** The profiles of the browsers that are ours, and folders of such profiles. */
  readonly ownProfiles: () => readonly string[]
  readonly isEnabled: (caller: Pick<ComputerCaller, 'workingDir'>) => Promise<boolean>
  readonly withAgentInput: AccessOptions['withAgentInput']
  /** The web pages that are open beside a conversation. */
  readonly listPages: (sessionId: string) => Promise<readonly OpenPage[]>
  /** There is a driver now, or another one. */
  readonly onInstalled: () => void
}

export interface Computer {
  /** Whether what is typed there is a secret, where the system tells. */
  readonly isSecureTarget: Hook<(target: InputTarget) => Promise<boolean>>
  /** For one server of tools. */
  access(): ComputerAccess
  /** The driver's windows, with what is known of their programs. */
  describeWindows(listing: JsonRecord, filter: WindowFilter): Promise<WindowListing>
  endSession(sessionId: string): Promise<void>
  dispose(): Promise<void>
}

/** Other programs' windows, for agents and for what a message names. An outside program, the driver, reaches them. */
export function createComputer(options: ComputerOptions): Computer {
  const { shell, router, network, userDataDir, ownProfiles, isEnabled, listPages, onInstalled } = options
  const { platform } = shell.facts
  const log = createLogger('computer')
  const run = runProcess
  const stops = createStops(log)
  const readResource = (name: string) => fs.readFile(path.join(shell.paths.resources, 'computer', name), 'utf8')
  const findCommand = async () => {
    const command = await findDriver()
    if (command) return command
    throw new ComputerDriverError(
      'The desktop driver is not installed. The user installs it in the settings.',
      'NO_DRIVER',
    )
  }
  const readProcesses = () => readProcessSnapshotUncached({ run, platform, log })

  const daemon = createDaemon({ run, findCommand, log })
  const permissions = createPermissionProbe({ run, findCommand, platform })
  const isProbingPaused = () => guide.isOpen()
  const readStatus = createDriverStatus({ run, find: findDriver, daemon, permissions, platform, isProbingPaused })
  const grant = createPermissionGrant({ platform, findCommand, readStatus, isProbingPaused, log })
  const guide = createPermissionGuide({
    platform,
    shell,
    router,
    readStatus,
    grant,
    drags: createDragState(path.join(userDataDir, 'computer-permission-drags.json'), log),
    locator: createSwitchLocator(findCommand, log),
    findHelper: () =>
      buildMacComputerPermissionGuideHelperBinary({
        packaged: shell.facts.packaged,
        resourcesDir: shell.paths.resources,
        userDataDir,
        run,
        log,
      }),
    startCoach: startNativeCoach,
    log,
  })
  let loadedSessions: Promise<DriverSessions> | undefined
  /** They speak with the driver by a large library, which naming a window doesn't need. */
  const sessions = () => {
    loadedSessions ??= import('./driver/sessions').then(({ createDriverSessions, openDriver }) =>
      createDriverSessions({ open: openDriver(findCommand), log }),
    )
    return loadedSessions
  }
  const win32 = createWin32Windows({
    run,
    platform,
    readScript: () => readResource('list-windows.ps1'),
    readProcesses,
    log,
  })
  const ownPids = createOwnWindows({ profiles: ownProfiles, readProcesses })
  const isSecureTarget: Computer['isSecureTarget'] = createHook(async () => false)
  const listMentioned = createMentionedWindows({ platform, run, findCommand, readStatus, win32 })

  const installDriver = createInstaller({
    fetch: network.fetch,
    resolveProxy: (address) => network.resolveProxy(address),
    run,
    readStatus,
    readResource,
    log,
  })
  const readVersion = async () => (await readStatus({ skipPermissionProbe: true })).version ?? null
  const updates = createDriverUpdates({ fetch: network.fetch, readVersion, log })
  let installing: Promise<DriverInstallation> | undefined

  async function install(): Promise<DriverInstallation> {
    const { updateAvailable, latestVersion, checkStatus } = await updates.check({ force: true })
    const version = updateAvailable ? await updates.revalidateTarget() : latestVersion
    if (!version) return { ok: false, reason: OBSTACLES[checkStatus] }
    const { status } = await updates.during(() =>
      installDriver(version, (child) => {
        stops.add(
          () =>
            child.exitCode === null && child.signalCode === null && child.pid && endProcessGroup(child.pid, 'SIGTERM'),
        )
      }),
    )
    onInstalled()
    return { ok: true, status }
  }

  async function listWindowsToName(query: string, limit: number) {
    const isThere = platform === 'win32' || (await findDriver())
    if (!isThere) return []
    const listOthers = async () => {
      const listed = recordsIn(recordOf(await listMentioned()).windows)
      const own = await ownPids(listed.map(({ pid }) => pid))
      return listed.filter(({ pid }) => !own.has(Number(pid)))
    }
    const others = await listOthers().catch((error) => {
      log.info('no windows to name', { error })
      return []
    })
    return readAtDesktopWindows({ windows: others }, query, limit)
  }

  stops.add(
    router.serve(computerChannels, {
      maker: {
        computer: {
          async driverStatus() {
            const status = await readStatus({ bypassPermissionProbeCache: true })
            await guide.refresh(status)
            return guide.status() ?? status
          },
          driverUpdate: (_, force) => updates.check({ force: force === true }),
          installDriver() {
            installing ??= install()
              .catch((error): DriverInstallation => {
                log.warn('the desktop driver was not installed', { error: errorText(error) })
                return { ok: false, reason: 'install-failed', detail: errorText(error).slice(0, MAX_DETAIL_CHARS) }
              })
              .finally(() => {
                installing = undefined
              })
            return installing
          },
          async grantPermissions(_, asked) {
            const request = parseComputerPermissionGrantRequest(asked)
            if (!request) return throwIpcError('INVALID_PARAMS', 'this is no request for permissions')
            if (!request.showGuide || platform !== 'darwin') return grant.grant()
            const status = await readStatus({ forcePermissionProbe: true, bypassPermissionProbeCache: true })
            const ok = status.permissionState?.status === 'granted'
            if (!ok) {
              // It waits for the user, and so does the guide.
              grant.grant(status).catch((error) => log.warn('the driver asks for nothing', { error: errorText(error) }))
              await guide.show(status, request.openedPaneUrl)
            }
            return { ok, stdout: '', stderr: '', status }
          },
          async showDriverApp() {
            const app = findDriverApp()
            if (!app) return throwIpcError('NOT_FOUND', 'the app of the driver is not there')
            await shell.opener.showItemInFolder(app)
          },
        },
      },
    }),
    router.serve(referenceChannels, {
      maker: {
        async atContext(_, asked): Promise<AtContextCatalog> {
          const request = parseAtContextCatalogRequest(asked)
          if (!request) return throwIpcError('INVALID_PARAMS', 'this is no request for the catalog')
          const { sessionId, workingDir = '', query, limit } = request
          const [pages, desktopWindows] = await Promise.all([
            sessionId ? listPages(sessionId) : [],
            isEnabled({ workingDir }).then((isOn) => (isOn ? listWindowsToName(query, limit) : [])),
          ])
          return { browserTabs: listAtBrowserTabs(pages, query, limit), desktopWindows }
        },
      },
    }),
  )

  return {
    isSecureTarget,
    access: () =>
      getComputerMcpDeps({
        sessions: { call: async (...call) => (await sessions()).call(...call) },
        readStatus,
        win32,
        ownPids,
        isSecureTarget: isSecureTarget.call,
        async prepareRuntimeBeforeUse() {
          await findCommand()
          if (platform === 'darwin' && !(await daemon.status()).running) await daemon.tryAutostart()
        },
        isComputerUseEnabled: isEnabled,
        withAgentInput: options.withAgentInput,
      }),
    async describeWindows(listing, filter) {
      const { windows } = listing
      const described = await enrichWindows(Array.isArray(windows) ? windows : [], await readProcesses(), workingDirOf)
      return { ...listing, windows: filterEnrichedWindows(described, filter) }
    },
    endSession: async (sessionId) => (await loadedSessions)?.cleanUp(sessionId),
    async dispose() {
      stops.dispose()
      guide.close()
      grant.stop('the app ends')
      await (await loadedSessions)?.dispose()
    },
  }
}
