import { push, request, send, sync } from './define'

/** What is written in composers and not sent yet, as texts by key. The host keeps them, since browsers store late. */
export const draftChannels = {
  composerDrafts: {
    /** All of them, read once while the page starts. */
    readAll: sync<() => Readonly<Record<string, string>>>('composer-drafts:read-all', readTexts, {}),
    /** Null removes the draft. */
    save: send<(key: string, text: string | null) => void>('composer-drafts:save'),
    /** Resolves once all drafts that were saved before lie on the disk. */
    flush: request<() => void>('composer-drafts:flush'),
    /** Another window has saved one. */
    onSaved: push<{ readonly key: string; readonly text: string | null; readonly windowId: number }>(
      'composer-drafts:saved',
    ),
  },
}

function readTexts(value: unknown): Readonly<Record<string, string>> | undefined {
  if (typeof value !== 'object' || value === null) return undefined
  return Object.fromEntries(
    Object.entries(value).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
  )
}
