import type { DesktopHostState } from '../remoteDesktop/hostState'
import type { DesktopRequest } from '../remoteDesktop/requests'
import { forDevices, push, request } from './define'

/** This computer's screen, as others see it. */
export const remoteDesktopChannels = {
  remoteDesktop: {
    /** What a computer asks that shows the screen of this one. The answer is that of its `op` in `DesktopAnswers`. */
    ask: request<(request: DesktopRequest) => unknown>('device-link:remote-desktop:v1', forDevices),
    getState: request<() => DesktopHostState>('remote-desktop:state'),
    /** Lets in the devices that the account has at this moment. Later ones are allowed at the screen itself. */
    setEnabled: request<(enabled: boolean) => DesktopHostState>('remote-desktop:enable'),
    /** Ends it for whoever sees the screen now. */
    stop: request<() => void>('remote-desktop:stop'),
    onStateChanged: push<DesktopHostState>('remote-desktop:state-changed'),
  },
}
