import type { GhostCard } from '../ghosts/cards'
import type { GhostMedia, GhostPages } from '../ghosts/pages'
import { push, request, send } from './define'

/** What plug-ins show: pages of their own in frames, and cards in conversations. */
export const ghostPageChannels = {
  ghostPages: {
    list: request<() => readonly GhostPages[]>('ghost-pages:list'),
    onChanged: push<readonly GhostPages[]>('ghost-pages:changed'),
    /** Null for an address that shows nothing of a plug-in. */
    mediaAt: request<(address: string) => GhostMedia | null>('ghost-pages:media-at'),
    /** The user has clicked it in a page. Only the window where that was hears of it. */
    onShowMedia: push<GhostMedia>('ghost-pages:show-media'),
    /** Likewise. `isNamed`: the user has agreed to this site when he installed the plug-in. */
    onOpenLink: push<{ readonly ghostName: string; readonly url: string; readonly isNamed: boolean }>(
      'ghost-pages:open-link',
    ),
    /** Starts the logic that has failed anew. */
    startAgain: request<(key: string) => void>('ghost-pages:start-again'),
    openWindow: request<(key: string) => void>('ghost-pages:open-window'),
    /** Gives the panel back to the main window. */
    closeWindow: request<(key: string) => void>('ghost-pages:close-window'),
    onPanelReturned: push<{ readonly key: string }>('ghost-pages:panel-returned'),
  },
  ghostCards: {
    list: request<(sessionId: string) => readonly GhostCard[]>('ghost-cards:list'),
    onChanged: push<GhostCard>('ghost-cards:changed'),
    /** The user has pressed one of its buttons. */
    press: request<(cardId: string, actionId: string) => void>('ghost-cards:press'),
    /** As it was measured, so that it needs no other room the next time. */
    keepHeight: send<(cardId: string, height: number) => void>('ghost-cards:keep-height'),
  },
}
