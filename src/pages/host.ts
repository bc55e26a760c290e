import type { HostBridge } from '@marnu/maker-shared/channels'

declare global {
  interface Window {
    readonly hostBridge?: HostBridge
  }
}

/** False in an ordinary browser tab, where nothing but a notice can be shown. */
export const hasHostBridge = window.hostBridge !== undefined

/** The only way from a page to the host. The page script has checked that it is there before anything else loads. */
export const hostBridge = window.hostBridge as HostBridge
