import { request } from './define'

/** The pages of foreign sites beside a conversation. What they are called stands in their tabs of the right sidebar. */
export const browserChannels = {
  /** The page on which a user who signs in shows to be human. It has no tab, and leads nowhere else. */
  captcha: {
    open: request<(kind: 'email') => { readonly view: string; readonly address: string }>('captcha:open'),
    close: request<() => void>('captcha:close'),
  },
  webBrowser: {
    /** Where a web socket shows the tab and takes what the user does there. */
    view: request<(sessionId: string, tabId: string) => string>('web-browser:view'),
    /** Loads the page of a tab anew, although it hangs or has died. */
    renew: request<(sessionId: string, tabId: string) => void>('web-browser:renew'),
    navigate: request<(sessionId: string, tabId: string, address: string) => void>('web-browser:navigate'),
    move: request<(sessionId: string, tabId: string, step: 'back' | 'forward' | 'reload' | 'stop') => void>(
      'web-browser:move',
    ),
  },
}
