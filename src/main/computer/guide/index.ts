/*
 * Runs one showing of the permission guide at a time, from `show` until the permissions are
 * granted, the user closes it or the coach fails. `show` opens the settings pane of the missing
 * permission and starts the native coach, or a window of the app if there is none. An interval
 * then looks for the switch and probes the driver, and the results go through `tell`, which
 * informs the coach and the pages, opens the next pane or closes. Work begun for a showing
 * compares its guide with `current` after waiting, and probes and observations run one at a time
 * in a queue.
 */
import { computerChannels, type DriverStatus } from '@marnu/maker-shared/channels'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import type { AppWindow, Rectangle, Shell } from '../../../shell/types'
import { errorText } from '../../foundation/errorCode'
import type { Router } from '../../foundation/router'
import type { Logger } from '../../foundation/types'
import type { PermissionGrant } from '../driver/grant'
import type { ReadDriverStatus } from '../driver/status'
import type { createDragState } from './dragState'
import { type NativeCoach, nativeStateFrom, type SwitchLocation, type startNativeCoach } from './nativeCoach'
import { type GuidedPermission, missingPermissionOf, PANES } from './panes'
import { computeComputerPermissionGuideBounds } from './placement'
import type { SwitchLocator } from './switchLocator'

const ATTACH_LIMIT_MS = 10_000
const OBSERVE_MS = 1_000
/** Each fresh question starts a program. */
const PROBE_INTERVAL_MS = 3_000
const COPY_BIT = 1

export interface PermissionGuideOptions {
  readonly platform: NodeJS.Platform
  readonly shell: Pick<Shell, 'windows' | 'opener'>
  readonly router: Pick<Router, 'push'>
  readonly readStatus: ReadDriverStatus
  readonly grant: Pick<PermissionGrant, 'stop'>
  readonly drags: ReturnType<typeof createDragState>
  readonly locator: SwitchLocator
  readonly findHelper: () => Promise<string>
  readonly startCoach: typeof startNativeCoach
  readonly log: Logger
  readonly attachLimitMs?: number
  readonly observeMs?: number
}

/** One showing of the guide. What was begun for an earlier one does nothing any more. */
interface Guide {
  status: DriverStatus
  coach?: NativeCoach
  /**
   * Decides what the coach's exit means: before attaching, the app's own window takes over;
   * afterwards the guide is cancelled.
   */
  hasAttached: boolean
  window?: AppWindow
  location?: SwitchLocation
  attachTimer?: NodeJS.Timeout
  observer?: NodeJS.Timeout
  trailingProbe?: NodeJS.Timeout
  lastProbe: number
  isObserving: boolean
}

export type PermissionGuide = ReturnType<typeof createPermissionGuide>

/** Leads the user through the system's settings on macOS, where the driver has to be allowed to see and to act. */
export function createPermissionGuide(options: PermissionGuideOptions) {
  const { platform, shell, router, readStatus, grant, drags, locator, findHelper, startCoach, log } = options
  const { attachLimitMs = ATTACH_LIMIT_MS, observeMs = OBSERVE_MS } = options
  const { computer } = computerChannels.maker
  const inOrder = createWorkQueue()
  // The object itself is the token of the showing; replacing or clearing it makes everything begun
  // for the old one stale.
  let current: Guide | undefined
  // The address opened last, so that repeated statuses do not bring the settings to the front
  // again and again.
  let openedPane: string | undefined

  const broadcast = (status: DriverStatus) => router.push(computer.onPermissionGuideStatus, status)
  const isDone = (status: DriverStatus) => status.permissionState?.status === 'granted'

  async function openPane(status: DriverStatus): Promise<void> {
    const missing = missingPermissionOf(status)
    const address = missing && PANES[missing]
    if (platform !== 'darwin' || !address || address === openedPane) return
    // Set before the await, so that a second status arriving while the pane opens does not open it
    // twice. A failure clears it again, and the next status retries.
    openedPane = address
    try {
      await shell.opener.openExternal(address)
      log.debug('opened Computer Use permission pane', { address })
    } catch (error) {
      openedPane = undefined
      log.warn('failed to open Computer Use permission pane', { error: errorText(error) })
    }
  }

  function close(): void {
    const guide = current
    // Cleared before anything is dismissed, so that the exit of the coach or the closing of the
    // window, reported afterwards, is not taken for a cancellation.
    current = undefined
    openedPane = undefined
    if (!guide) return
    clearTimeout(guide.attachTimer)
    clearTimeout(guide.trailingProbe)
    clearInterval(guide.observer)
    guide.coach?.dismiss()
    locator.close()
    if (guide.window?.isAlive()) void guide.window.close()
  }

  // Ends the showing without success: the running grant is stopped and the pages hear of it. For a
  // guide already closed or replaced it does nothing.
  function cancel(guide: Guide, reason: string): void {
    if (current !== guide) return
    log.warn(reason)
    close()
    grant.stop('the guide was closed')
    router.push(computer.onPermissionGuideCancelled, undefined)
  }

  function tell(guide: Guide, status: DriverStatus, { always = false } = {}): void {
    // Compared before the stored status is replaced. `always` is for events after which the pages
    // should hear an answer even if nothing has changed, such as a finished drag.
    const isNews = always || JSON.stringify(status) !== JSON.stringify(guide.status)
    guide.status = status
    guide.coach?.update(nativeStateFrom(status, drags.read(), guide.location))
    if (isNews) broadcast(status)
    if (!isDone(status)) return void openPane(status)
    grant.stop('permissions verified')
    close()
  }

  /** One change after the other, and none for a guide that is closed. */
  const update = (guide: Guide, label: string, work: () => Promise<void>): Promise<void> =>
    inOrder(async () => {
      // Checked when its turn comes, not when it is queued, since the guide may close while
      // earlier work runs.
      if (current !== guide) return
      await work().catch((error) =>
        log.warn('the permission guide stays as it was', { label, error: errorText(error) }),
      )
    })

  function probe(guide: Guide, label: string, how: { readonly always?: boolean } = {}): Promise<void> {
    // This probe makes a waiting one needless, which would only start the program again.
    clearTimeout(guide.trailingProbe)
    delete guide.trailingProbe
    return update(guide, label, async () => {
      // Taken at the start of the reading, so the interval runs from one start to the next,
      // however long the answer takes.
      guide.lastProbe = Date.now()
      const status = await readStatus({
        isForGuide: true,
        forcePermissionProbe: true,
        bypassPermissionProbeCache: true,
      })
      if (current === guide) tell(guide, status, how)
    })
  }

  async function observe(guide: Guide): Promise<void> {
    // A tick is skipped while the previous look still runs; otherwise slow looks would pile up in
    // the queue.
    if (guide.isObserving) return
    guide.isObserving = true
    await update(guide, 'Computer Use switch observer', async () => {
      const location = await locator.locate()
      if (current !== guide) return
      guide.location = location
      guide.coach?.update(nativeStateFrom(guide.status, drags.read(), location))
    })
    guide.isObserving = false
    // With the last probe at 10,000 and the clock at 11,200, 1,800 ms remain and a timer is set;
    // at 13,500 the result is -500 and the probe runs at once. A new guide has `lastProbe` 0, so
    // its first look probes immediately.
    const wait = guide.lastProbe + PROBE_INTERVAL_MS - Date.now()
    const label = 'Computer Use switch observer trailing permission probe'
    if (wait <= 0) await probe(guide, label)
    else if (current === guide) guide.trailingProbe ??= setTimeout(() => void probe(guide, label), wait).unref()
  }

  async function placeBeside(): Promise<Rectangle | undefined> {
    const { systemWindowBounds } = await locator.locate()
    return systemWindowBounds && computeComputerPermissionGuideBounds(systemWindowBounds, await locator.readScreen())
  }

  async function showOwnWindow(guide: Guide): Promise<void> {
    // Failing to find the settings is no reason to show nothing: without bounds the window opens
    // wherever the shell puts it.
    const bounds = await placeBeside().catch(() => undefined)
    if (current !== guide) return
    const route = '/?view=permission-guide#/permission-guide'
    const window = await shell.windows.open({ label: 'permission-guide', route, ...(bounds && { bounds }) })
    // The guide ended while the window was opening, so `close` could not know of it; it has to be
    // closed here.
    if (current !== guide) return void window.close()
    guide.window = window
    window.on('closed', (byUser) => {
      if (byUser && !isDone(guide.status)) cancel(guide, 'the Computer Use permission guide was closed')
    })
  }

  function noteDrag(guide: Guide, permission: GuidedPermission, operation: number): void {
    log.debug('the driver app was dragged', { permission, operation })
    // The operation is a bit mask: 17 contains the copy bit and is remembered, 16 does not and is
    // not. The probe follows either way.
    if (operation & COPY_BIT) drags.write(permission, true)
    void probe(guide, 'native drag ended', { always: true })
  }

  async function startHelper(guide: Guide): Promise<void> {
    const program = await findHelper()
    if (current !== guide) return
    guide.coach = startCoach(program, {
      onAttached() {
        guide.hasAttached = true
        clearTimeout(guide.attachTimer)
      },
      onSheetDismissed() {
        log.debug('auth sheet dismissed; rechecking permissions')
        void probe(guide, 'auth sheet dismissed', { always: true })
      },
      onDragEnded: (permission, operation) => noteDrag(guide, permission, operation),
      onExit() {
        if (current !== guide) return
        // Without this the limit for attaching would later cancel the guide although the app's own
        // window has taken over.
        clearTimeout(guide.attachTimer)
        delete guide.coach
        if (guide.hasAttached) return cancel(guide, 'native Computer Use permission coach exited unexpectedly')
        log.warn('there is no native Computer Use permission coach; a window of the app stands in')
        void showOwnWindow(guide)
      },
    })
    // Gives the coach its first state at once, without waiting for the first observation.
    guide.coach.update(nativeStateFrom(guide.status, drags.read(), guide.location))
    guide.attachTimer = setTimeout(() => {
      if (!guide.hasAttached) {
        cancel(guide, 'native Computer Use permission coach did not attach to System Settings in time')
      }
    }, attachLimitMs).unref()
  }

  return {
    /** It asks the driver itself as long as it is open. */
    isOpen: () => current !== undefined,
    /** What it has seen last; nothing while it is closed. */
    status: () => current?.status,
    async show(status: DriverStatus, openedPaneUrl?: string): Promise<void> {
      if (platform !== 'darwin' || isDone(status)) return
      close()
      const guide: Guide = { status, hasAttached: false, lastProbe: 0, isObserving: false }
      current = guide
      // The caller may have opened a pane already; noting its address keeps `openPane` from
      // opening the same one a second time.
      openedPane = openedPaneUrl
      await openPane(status)
      // Failing to find or start the helper leads to the app's own window, as an exit before
      // attaching does.
      await startHelper(guide).catch(async (error) => {
        log.info('the native Computer Use permission coach is not available', { error: errorText(error) })
        await showOwnWindow(guide)
      })
      // The guide may have closed during the awaits above, and an interval set then would never be
      // cleared.
      if (current === guide) guide.observer = setInterval(() => void observe(guide), observeMs).unref()
    },
    /** Somebody else has looked at the driver. What is only said because the guide asks itself is no news. */
    async refresh(status?: DriverStatus): Promise<void> {
      const guide = current
      if (!guide) return status && broadcast(status)
      // A status with permissions is taken as it is and saves a probe. One without them says too
      // little: the pages get the last known status, and the guide asks for itself.
      if (status?.permissionState) return tell(guide, status)
      if (status) broadcast(guide.status)
      await probe(guide, 'refresh')
    },
    close,
  }
}
