import { remoteDesktopChannels } from '@marnu/maker-shared/channels'
import type { DesktopHostState } from '@marnu/maker-shared/remoteDesktop/hostState'
import type { Shell, ShellOtherPrograms, SmallWindow } from '../../../shell/types'
import { errorText } from '../../foundation/errorCode'
import type { Router } from '../../foundation/router'
import type { HostText, Logger } from '../../foundation/types'

/** In pixels of the page. */
const SIZE = { width: 460, height: 44 }
const TOP = 8

interface StripOptions {
  readonly otherPrograms: Pick<ShellOtherPrograms, 'openSmallWindow' | 'screens'>
  readonly dialogs: Pick<Shell['dialogs'], 'showMessageBox'>
  readonly router: Pick<Router, 'pushTo'>
  readonly text: HostText
  readonly onStop: () => void
  readonly log: Logger
}

/** The strip above all windows that names who sees the screen. Where it is gone, nobody sees it any more. */
export function createViewerStrip({ otherPrograms, dialogs, router, text, onStop, log }: StripOptions) {
  let shown: SmallWindow | undefined
  let notice: AbortController | undefined

  async function open(): Promise<void> {
    const small = await otherPrograms.openSmallWindow({
      label: 'screen-strip',
      route: '/?view=screen-strip#/screen-strip',
    })
    shown = small
    const lose = () => {
      if (shown !== small) return
      shown = undefined
      onStop()
    }
    small.window.on('closed', lose)
    small.window.on('crashed', lose)
    const [[screen], scale] = await Promise.all([otherPrograms.screens(), small.scale()])
    const { x, y, width } = screen?.workArea ?? { x: 0, y: 0, width: SIZE.width }
    const size = { width: Math.round(SIZE.width * scale), height: Math.round(SIZE.height * scale) }
    await small.show({ x: x + Math.max(0, Math.round((width - size.width) / 2)), y: y + TOP, ...size })
  }

  /** Where the desktop has no place for a strip, a notice stays that does the same. */
  function openNotice(): void {
    const own = new AbortController()
    notice = own
    dialogs
      .showMessageBox({
        type: 'info',
        message: text('remoteDesktop.strip.notice'),
        buttons: [text('remoteDesktop.strip.stop')],
        signal: own.signal,
      })
      .then(() => own.signal.aborted || onStop(), onStop)
  }

  function hide(): void {
    const small = shown
    shown = undefined
    notice?.abort()
    notice = undefined
    void small?.window.close().catch(() => {}) // it is gone
  }

  return {
    async show(): Promise<void> {
      if (shown || notice) return
      await open().catch((error) => {
        log.warn('there is no strip that names who sees the screen', { error: errorText(error) })
        hide()
        openNotice()
      })
    },
    tell(state: DesktopHostState): void {
      if (shown) router.pushTo(shown.window, remoteDesktopChannels.remoteDesktop.onStateChanged, state)
    },
    hide,
    dispose: hide,
  }
}
