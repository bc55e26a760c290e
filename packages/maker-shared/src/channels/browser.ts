import { request } from './define'

/** The pages of foreign sites beside a conversation. What they are called stands in their tabs of the right sidebar. */
export const browserChannels = {
  webBrowser: {
    /** Where a web socket shows the tab and takes what the user does there. */
    view: request<(sessionId: string, tabId: string) => string>('web-browser:view'),
    navigate: request<(sessionId: string, tabId: string, address: string) => void>('web-browser:navigate'),
    move: request<(sessionId: string, tabId: string, step: 'back' | 'forward' | 'reload' | 'stop') => void>(
      'web-browser:move',
    ),
  },
}
