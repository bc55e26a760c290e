import type { DesktopLease, DesktopWish } from '../remoteDesktop/requests'
import { push, request } from './define'

/** The computer whose screen a window shows. */
export interface ViewerTarget {
  readonly deviceId: string
  readonly name: string
}

/** The screens of other computers, each in a window of its own. */
export const remoteDesktopViewerChannels = {
  remoteDesktopViewer: {
    open: request<(target: ViewerTarget) => void>('remote-desktop-viewer:open'),
    /** That of the window that asks. */
    getTarget: request<() => ViewerTarget>('remote-desktop-viewer:target'),
    /** Begins anew and ends what was before. The lease names it in all that follows. */
    start: request<(displayId?: string) => DesktopLease>('remote-desktop-viewer:start'),
    /** Passes a wish on to the other computer, as long as its lease is the one of the window. */
    ask: request<(lease: string, wish: DesktopWish) => unknown>('remote-desktop-viewer:ask'),
    /** "paste": what was copied here is there then. "copy": the other way. */
    syncClipboard: request<(lease: string, kind: 'copy' | 'paste') => void>('remote-desktop-viewer:clipboard-sync'),
    /** What this lease asks from now on passes nobody else, or the account's service. */
    onRoadChanged: push<{ readonly lease: string; readonly isDirect: boolean }>('remote-desktop-viewer:road-changed'),
    /** The user opens the window of this computer once more. */
    onOpenedAgain: push('remote-desktop-viewer:opened-again'),
  },
}
