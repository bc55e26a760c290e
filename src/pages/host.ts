import type { HostBridge } from '@marnu/maker-shared/channels'

declare global {
  interface Window {
    readonly hostBridge?: HostBridge
  }
}

if (!window.hostBridge) {
  const notice = 'This page belongs to the Marnu app.'
  document.body.textContent = notice
  throw new Error(notice)
}

/** The only way from a page to the host. An ordinary browser tab has none, and shows nothing but a notice. */
export const hostBridge = window.hostBridge
