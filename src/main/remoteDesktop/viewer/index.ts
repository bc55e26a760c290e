import { remoteDesktopChannels, remoteDesktopViewerChannels, type ViewerTarget } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { recordOf } from '@marnu/maker-shared/records'
import type { DesktopLease, DesktopWish } from '@marnu/maker-shared/remoteDesktop/requests'
import type { AppWindow, SharedClipboard, Shell } from '../../../shell/types'
import { requireEnum, requireObject, requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import { assertTrustedAppRendererEvent, type Caller, type Router } from '../../foundation/router'
import type { Logger } from '../../foundation/types'
import { throwDesktopError } from '../desktopError'
import { createDirectRoads, type OpenScreenLines, TOO_LONG } from '../directRoads'
import { createClipboardSync } from './clipboardSync'

const MAX_WIDTH = 1280
const MAX_HEIGHT = 860

interface DesktopViewerOptions {
  readonly shell: Pick<Shell, 'windows'>
  readonly clipboard: SharedClipboard
  readonly router: Pick<Router, 'serve' | 'pushTo'>
  readonly backgroundColor: () => string | undefined
  /** Asks another computer in the name of this one's windows. */
  readonly invoke: (deviceId: string, channel: string, args: readonly unknown[]) => Promise<unknown>
  readonly openLines: OpenScreenLines
  readonly log: Pick<Logger, 'info'>
}

interface Viewing {
  readonly target: ViewerTarget
  readonly clipboard: ReturnType<typeof createClipboardSync>
  lease: string | undefined
  /** Leads there without anybody in between. */
  line: string | undefined
}

/** The windows that show other computers' screens: one for each computer. */
export function createDesktopViewer(options: DesktopViewerOptions) {
  const { shell, clipboard, router, backgroundColor, invoke, log } = options
  const viewings = new Map<AppWindow, Viewing>()
  const opening = new Map<string, Promise<void>>()
  const channel = remoteDesktopChannels.remoteDesktop.ask.name
  const pushes = remoteDesktopViewerChannels.remoteDesktopViewer
  const roads = createDirectRoads(options.openLines, 'screen-seen', () => Promise.reject(new Error('nobody asks here')))
  const overRelay = (deviceId: string, lease: string, wish: object) => invoke(deviceId, channel, [{ ...wish, lease }])

  /** By the direct line where there is one. What may be lost with it is asked again: nothing of it counts twice. */
  const askFor =
    (viewing: Viewing, lease: string) =>
    async (wish: DesktopWish): Promise<unknown> => {
      const { line, target } = viewing
      const { deviceId } = target
      if (!line) return overRelay(deviceId, lease, wish)
      const answer = await roads.ask(deviceId, line, { ...wish, lease }).catch(() => undefined) // the relay is there
      if (answer?.ok) return answer.value
      if (answer && answer.error !== TOO_LONG) throw new Error(answer.error)
      if (!answer && viewing.line === line) setLine(viewing, lease, undefined)
      return overRelay(deviceId, lease, wish)
    }

  function setLine(viewing: Viewing, lease: string, line: string | undefined): void {
    if (viewing.line) roads.close(viewing.target.deviceId, viewing.line, 'over')
    viewing.line = line
    const [window] = [...viewings].find(([, one]) => one === viewing) ?? []
    if (window) router.pushTo(window, pushes.onRoadChanged, { lease, isDirect: line !== undefined })
  }

  async function connect(viewing: Viewing, lease: string): Promise<void> {
    const { deviceId } = viewing.target
    const line = await roads.connect(deviceId, async (line, sdp) =>
      requireString(await overRelay(deviceId, lease, { op: 'connect', line, sdp }), 'sdp'),
    )
    if (viewing.lease === lease) setLine(viewing, lease, line)
    else roads.close(deviceId, line, 'over')
  }

  /** Whoever looks no more says so. Else the other computer would notice it only after a while. */
  function leave(viewing: Viewing): void {
    const { lease, target } = viewing
    viewing.lease = undefined
    if (!lease) return
    overRelay(target.deviceId, lease, { op: 'stop' }).catch(() => {}) // it ends by itself there
    if (viewing.line) setLine(viewing, lease, undefined)
  }

  function viewingOf(caller: Caller): Viewing {
    assertTrustedAppRendererEvent(caller)
    return viewings.get(caller.window) ?? throwIpcError('PERMISSION_DENIED', 'this window shows no other computer')
  }

  function currentOf(caller: Caller, lease: unknown): Viewing & { readonly lease: string } {
    const viewing = viewingOf(caller)
    if (!viewing.lease || viewing.lease !== lease) return throwDesktopError('DESKTOP_LEASE_EXPIRED')
    return viewing as Viewing & { readonly lease: string }
  }

  async function build(target: ViewerTarget): Promise<void> {
    const color = backgroundColor()
    const window = await shell.windows.open({
      label: 'remote-desktop',
      route: '/?view=remote-desktop#/remote-desktop',
      bounds: { x: 60, y: 60, width: MAX_WIDTH, height: MAX_HEIGHT },
      ...(color !== undefined && { backgroundColor: color }),
    })
    const viewing: Viewing = { target, clipboard: createClipboardSync(clipboard), lease: undefined, line: undefined }
    viewings.set(window, viewing)
    window.on('crashed', () => leave(viewing))
    window.on('closed', () => {
      viewings.delete(window)
      leave(viewing)
    })
  }

  function open(target: ViewerTarget): Promise<void> {
    const { deviceId } = target
    const [present] = [...viewings].find(([, viewing]) => viewing.target.deviceId === deviceId) ?? []
    if (present) {
      router.pushTo(present, pushes.onOpenedAgain, undefined)
      return present.focus()
    }
    const built = opening.get(deviceId) ?? build(target).finally(() => opening.delete(deviceId))
    opening.set(deviceId, built)
    return built
  }

  const stop = router.serve(remoteDesktopViewerChannels, {
    remoteDesktopViewer: {
      open(caller, value) {
        assertTrustedAppRendererEvent(caller)
        const { deviceId, name } = requireObject(value, 'target')
        return open({
          deviceId: requireString(deviceId, 'deviceId', { maxLength: 256 }).trim(),
          name: requireString(name, 'name', { allowEmpty: true, maxLength: 256 }),
        })
      },
      async getTarget(caller) {
        // Its page can be quicker than its window.
        await Promise.allSettled(opening.values())
        return viewingOf(caller).target
      },
      async start(caller, displayId) {
        const viewing = viewingOf(caller)
        const wanted =
          displayId === undefined ? {} : { displayId: requireString(displayId, 'displayId', { maxLength: 128 }) }
        const answer = (await invoke(viewing.target.deviceId, channel, [{ op: 'start', ...wanted }])) as DesktopLease
        const lease = requireString(recordOf(answer).lease, 'lease', { maxLength: 128 })
        if (viewing.line) setLine(viewing, lease, undefined)
        viewing.lease = lease
        viewing.clipboard.forget()
        // The window was closed meanwhile.
        if (caller.kind === 'window' && !viewings.has(caller.window)) leave(viewing)
        else
          connect(viewing, lease).catch((error) => log.info('no direct line to a screen', { error: errorText(error) }))
        return answer
      },
      async ask(caller, lease, wish) {
        const viewing = currentOf(caller, lease)
        const asked = requireObject(wish, 'wish') as unknown as DesktopWish
        if (asked.op === 'stop') return leave(viewing)
        return askFor(viewing, viewing.lease)(asked)
      },
      syncClipboard(caller, lease, kind) {
        const viewing = currentOf(caller, lease)
        const ask = askFor(viewing, viewing.lease)
        return viewing.clipboard.sync(requireEnum(kind, ['copy', 'paste'], 'kind'), ask)
      },
    },
  })

  return {
    dispose(): void {
      stop()
      for (const viewing of viewings.values()) leave(viewing)
      for (const window of viewings.keys()) void window.close()
      roads.dispose()
    },
  }
}
