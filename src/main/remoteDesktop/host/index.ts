/*
 * Lets one linked device at a time see this computer's screen, and steer it on request. A start
 * passes admission, waits for the last screen process to end, opens a new one, shows the strip and
 * only then makes the lease held in active. Later requests arrive through the router or a direct
 * line and meet in answer, which finds the lease, renews it, does the work and checks the lease
 * again. Whatever ends a viewing goes through end, which leaves its promise in ending for the next
 * start to wait on.
 */
import { randomUUID } from 'node:crypto'
import { remoteDesktopChannels } from '@marnu/maker-shared/channels'
import { packClipboardContent, parseClipboardContent } from '@marnu/maker-shared/remoteDesktop/clipboard'
import type { DesktopHostState, DesktopViewer } from '@marnu/maker-shared/remoteDesktop/hostState'
import {
  type DesktopAnswers,
  type DesktopDisplay,
  type DesktopRequest,
  parseDesktopRequest,
} from '@marnu/maker-shared/remoteDesktop/requests'
import { createWorkQueue, type WorkQueue } from '@marnu/maker-shared/workQueue'
import type { Shell } from '../../../shell/types'
import { requireBoolean } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import { type Caller, type Router, requireLinkedDevice } from '../../foundation/router'
import type { HostText, Logger } from '../../foundation/types'
import { throwDesktopError } from '../desktopError'
import { createDirectRoads, type OpenScreenLines } from '../directRoads'
import type { InputTurns } from '../inputTurns'
import { type AdmissionOptions, createAdmission } from './admission'
import { createRemoteHands, type RemoteHands } from './remoteHands'
import { type ScreenProcess, startScreenProcess } from './screenProcess'
import { createViewerStrip } from './strip'

/** Of whom nothing is heard for so long, the screen is seen no more. */
const LEASE_MS = 12_000

interface DesktopHostOptions extends Pick<AdmissionOptions, 'settings' | 'listDevices'> {
  readonly shell: Pick<Shell, 'startHelper' | 'otherPrograms' | 'dialogs' | 'power'>
  readonly router: Pick<Router, 'serve' | 'push' | 'pushTo'>
  readonly text: HostText
  /** The display that can be shown, where there is one. */
  readonly display: string | undefined
  /** Where it is noted what has to be undone on it. */
  readonly notesFile: string
  readonly openLines: OpenScreenLines
  readonly inputTurns: Pick<InputTurns, 'addPerson'>
  readonly log: Logger
  readonly leaseMs?: number
}

type DeviceCaller = Extract<Caller, { readonly kind: 'device' }>
type Leased = Exclude<DesktopRequest, { readonly op: 'start' }>

interface Lease {
  readonly token: string
  readonly peer: string
  readonly name: string
  readonly screen: ScreenProcess
  readonly hands: RemoteHands
  /** Who asks for two pictures at once gets them one after the other. */
  readonly looks: WorkQueue
  display: DesktopDisplay
  isControlling: boolean
  /** Of the last batch of keys and movements. */
  sequence: number
  expiry: NodeJS.Timeout | undefined
  /** Leads to the device without anybody in between. */
  line: string | undefined
  readonly shutOut: AbortSignal | undefined
  forget(): void
}

/** Shows this computer's screen to one other device at a time, and lets it steer. */
export function createDesktopHost(options: DesktopHostOptions) {
  const { shell, router, text, display, notesFile, log, leaseMs = LEASE_MS } = options
  const { otherPrograms, power } = shell
  const channels = remoteDesktopChannels.remoteDesktop
  const admission = createAdmission({ ...options, dialogs: shell.dialogs })
  let active: Lease | undefined
  /** A device asks to see the screen. */
  let isStarting = false
  /** It will see it in a moment, and the strip says so already. */
  let arriving: DesktopViewer | undefined
  // Resolves when the last process is done with the display; start waits for it before it opens
  // another.
  let ending: Promise<void> = Promise.resolve()
  /** What the user has ended, by device. */
  const stopped = new Map<string, string>()

  const state = (): DesktopHostState => ({
    isAvailable: display !== undefined,
    isEnabled: admission.isEnabled(),
    viewer: active
      ? { deviceId: active.peer, name: active.name, isControlling: active.isControlling }
      : (arriving ?? null),
  })
  const tell = () => {
    const now = state()
    router.push(channels.onStateChanged, now)
    strip.tell(now)
    return now
  }

  /** Without a strip that says so, nobody sees anything. */
  const strip = createViewerStrip({ otherPrograms, dialogs: shell.dialogs, router, text, log, onStop: stopForUser })

  function openProcess(): ScreenProcess {
    if (!display) return throwDesktopError('DESKTOP_UNAVAILABLE')
    const { startHelper } = shell
    const process: ScreenProcess = startScreenProcess({
      ...{ startHelper, display, notesFile },
      onLost() {
        log.warn('the process that shows the screen has ended')
        // One that is lost before anybody sees anything has pressed nothing, and the next one might be lost as well.
        if (active?.screen !== process) return
        // end comes first because both set ending: the next start has to wait for the process that
        // mends, not for the one already lost.
        end(active)
        mend()
      },
    })
    return process
  }

  /** A new process undoes what the last one has left: keys that are down, and another size. */
  function mend(): void {
    const screen = openProcess()
    const tell = (error: unknown) =>
      log.warn('the screen may be as somebody far away has left it', { error: errorText(error) })
    // The catch turns a failure into a warning, so that the process is ended either way.
    ending = screen.displays().catch(tell).then(screen.end)
  }

  function end(lease: Lease): void {
    // A lease can be ended from several sides, such as expiry, shut-out, a stop or a lost process;
    // only the first call does anything.
    if (active !== lease) return
    // Cleared before the process is ended, so that onLost doesn't take an intended end for a loss
    // and start mending.
    active = undefined
    clearTimeout(lease.expiry)
    lease.forget()
    if (lease.line) roads.close(lease.peer, lease.line, 'the screen is seen no more')
    ending = lease.screen.end()
    strip.hide()
    tell()
    log.info('the screen is seen no more', { peer: lease.peer })
  }

  function stopForUser(): void {
    if (arriving) admission.askAgain(arriving.deviceId)
    // start looks at this after the strip is shown, and gives up with DESKTOP_STOPPED when it is
    // gone.
    arriving = undefined
    if (!active) return
    // Kept with the token, so that just the requests of this lease hear DESKTOP_STOPPED; the
    // device's next successful start clears it.
    stopped.set(active.peer, active.token)
    admission.askAgain(active.peer)
    end(active)
  }

  function renew(lease: Lease): void {
    clearTimeout(lease.expiry)
    // Each request moves the end: with 12 seconds, one that comes at second 10 lets the lease live
    // until second 22. The timer alone doesn't keep the app running.
    lease.expiry = setTimeout(end, leaseMs, lease).unref()
  }

  async function start({ deviceId: peer, name: own, shutOut }: DeviceCaller, displayId?: string) {
    if (!display) return throwDesktopError('DESKTOP_UNAVAILABLE')
    if (!admission.isEnabled()) return throwDesktopError('DESKTOP_DISABLED')
    // The device that already sees the screen may start again; its old lease is ended below, once
    // it is let in.
    if (isStarting || (active && active.peer !== peer)) return throwDesktopError('DESKTOP_BUSY')
    // Set with no await since the check, so that two starts can't both get past it.
    isStarting = true
    let screen: ScreenProcess | undefined
    try {
      const name = await admission.letIn(peer, own, shutOut)
      if (active) end(active)
      await ending
      screen = openProcess()
      const displays = await screen.displays()
      // A display that wasn't named or isn't there any more gives way to the first one.
      const shown = displays.find(({ id }) => id === displayId) ?? displays[0]
      if (!shown) return throwDesktopError('DESKTOP_DISPLAY_MISSING')
      arriving = { deviceId: peer, name, isControlling: false }
      await strip.show()
      // Asking the user, opening the process and showing the strip take time, in which the user
      // can stop it, the device be shut out or the setting be switched off.
      if (!arriving || shutOut?.aborted || !admission.isLetIn(peer)) return throwDesktopError('DESKTOP_STOPPED')
      const person = options.inputTurns.addPerson()
      const hands = createRemoteHands({ screen, otherPrograms, person })
      const lease: Lease = {
        ...{ token: randomUUID(), peer, name, screen, hands, display: shown },
        ...{ looks: createWorkQueue(), isControlling: false, sequence: 0, expiry: undefined },
        ...{ line: undefined, shutOut },
        forget() {
          shutOut?.removeEventListener('abort', stop)
          person.release()
        },
      }
      const stop = () => end(lease)
      // There is no await between the check for aborted above and this line, so no shut-out is
      // missed.
      shutOut?.addEventListener('abort', stop, { once: true })
      active = lease
      stopped.delete(peer)
      renew(lease)
      tell()
      log.info('a device sees the screen', { peer })
      const { token, isControlling: controlling } = lease
      return { lease: token, display: shown, displays, controlling, clipboardSync: true }
    } catch (error) {
      void screen?.end()
      strip.hide()
      throw error
    } finally {
      isStarting = false
      arriving = undefined
    }
  }

  function leaseOf({ deviceId }: DeviceCaller, token: string): Lease {
    if (active?.token === token && active.peer === deviceId) {
      // It can have been switched off by another app on the same data.
      if (admission.isLetIn(deviceId)) return active
      end(active)
    }
    return throwDesktopError(stopped.get(deviceId) === token ? 'DESKTOP_STOPPED' : 'DESKTOP_LEASE_EXPIRED')
  }

  const assertControlling = (lease: Lease) => lease.isControlling || throwDesktopError('DESKTOP_VIEW_ONLY')

  /** What is copied while nobody can see who sits there stays there. */
  async function assertClipboardOpen(lease: Lease): Promise<void> {
    const isLocked = (await power.idleState(1)) === 'locked'
    if (!lease.isControlling || isLocked) throwDesktopError('CLIPBOARD_NOT_ALLOWED')
  }

  async function answer(caller: DeviceCaller, value: unknown): Promise<unknown> {
    const request = parseDesktopRequest(value) ?? throwDesktopError('INVALID_REQUEST')
    if (request.op === 'start') return start(caller, request.displayId)
    const lease = leaseOf(caller, request.lease)
    renew(lease)
    const work = works[request.op] as (lease: Lease, request: Leased) => unknown
    try {
      // The await matters: without it the finally block would run before the work is done, and its
      // check would come too early.
      return await work(lease, request)
    } finally {
      // Whoever was shut out meanwhile doesn't get to see it, but why.
      if (request.op !== 'stop') leaseOf(caller, request.lease)
    }
  }

  const roads = createDirectRoads(options.openLines, 'screen-shown', async (peer, line, request) => {
    // The right peer isn't enough: the request has to come over the line that connect noted in the
    // lease.
    if (active?.line !== line) return throwDesktopError('DESKTOP_LEASE_EXPIRED')
    return answer({ kind: 'device', deviceId: peer }, request)
  })

  const works: {
    readonly [Op in Leased['op']]: (
      lease: Lease,
      request: Extract<Leased, { readonly op: Op }>,
    ) => DesktopAnswers[Op] | Promise<DesktopAnswers[Op]>
  } = {
    async connect(lease, { line, sdp }) {
      const own = await roads.accept(lease.peer, line, sdp, lease.shutOut)
      // The lease can end while the line is being accepted. end couldn't close the line then,
      // since lease.line wasn't set yet.
      if (active !== lease) roads.close(lease.peer, line, 'the screen is seen no more')
      lease.line = line
      return own
    },
    async control(lease, { want }) {
      if (lease.isControlling !== want) {
        // Set before the keys are released, so that input which arrives during the release is
        // refused.
        lease.isControlling = want
        if (!want) await lease.hands.act(lease.display.id, [{ kind: 'release' }])
        tell()
      }
      return { controlling: lease.isControlling }
    },
    heartbeat: ({ isControlling: controlling }) => ({ controlling }),
    // Picture and cursor are each left out where there is none. The jpeg goes as base64 text
    // because a direct line carries JSON.
    async frame({ screen, display, looks }, { anew = false }) {
      const { picture, cursor } = await looks(() => screen.look(display.id, anew))
      const { jpeg, ...about } = picture ?? {}
      return { ...about, ...(jpeg && { jpeg: Buffer.from(jpeg).toString('base64') }), ...(cursor && { cursor }) }
    },
    async input(lease, { sequence, events }) {
      assertControlling(lease)
      // Numbers have to rise but may skip: after 5, another 5 or a 4 is dropped without an error,
      // and 8 is taken. The number is noted before the work, so a repeat that comes meanwhile is
      // dropped too.
      if (sequence <= lease.sequence) return undefined
      lease.sequence = sequence
      await lease.hands.act(lease.display.id, events)
      return undefined
    },
    // A device that names the version it already has gets null, and the clipboard isn't read for
    // it.
    async clipboard(lease, { version: known }) {
      await assertClipboardOpen(lease)
      const version = await otherPrograms.clipboard.version()
      return {
        version,
        content: version === known ? null : packClipboardContent(await otherPrograms.clipboard.read()),
      }
    },
    async setClipboard(lease, { content: json }) {
      await assertClipboardOpen(lease)
      const content = parseClipboardContent(json)
      if (typeof content === 'string') return throwDesktopError(content)
      return { version: await otherPrograms.clipboard.write(content) }
    },
    displayModes: ({ screen, display }) => screen.modes(display.id),
    async setDisplayMode(lease, { modeId }) {
      assertControlling(lease)
      await lease.screen.setMode(lease.display.id, modeId)
      // Read anew, because the size in lease.display is that of the mode before.
      const now = (await lease.screen.displays()).find(({ id }) => id === lease.display.id)
      lease.display = now ?? throwDesktopError('DESKTOP_DISPLAY_MISSING')
      return { display: lease.display }
    },
    stop: (lease) => void end(lease),
  }

  const stopServing = router.serve(remoteDesktopChannels, {
    remoteDesktop: {
      ask: async (caller, value) => answer(requireLinkedDevice(caller), value),
      getState: state,
      async setEnabled(_, value) {
        const isEnabled = requireBoolean(value, 'enabled')
        await admission.setEnabled(isEnabled)
        // The setting is saved first, so a new start is already refused when the lease ends.
        if (!isEnabled && active) end(active)
        return tell()
      },
      stop: () => stopForUser(),
    },
  })

  return {
    mend,
    dispose(): void {
      // Serving stops first, so that no new request comes in by the router. The roads go last,
      // because ending the lease may still close its line through them.
      stopServing()
      admission.dispose()
      if (active) end(active)
      strip.dispose()
      roads.dispose()
    },
  }
}
