import { recordOf } from '../records'
import { push, request, send, sync } from './define'

/** Several times what a message may hold: whatever can be sent is kept until it is. */
export const MAX_DRAFT_LENGTH = 16_000_000

/** What is written in composers and not sent yet, as texts by key. The host keeps them, since browsers store late. */
export const draftChannels = {
  composerDrafts: {
    /** All of them, read once while the page starts. Without an owner there are none. */
    readAll: sync<() => OwnDrafts>('composer-drafts:read-all', readDrafts, { ownerId: null, texts: {} }),
    /** Null removes the draft. It belongs to whom `readAll` has named: another owner's data may be open by now. */
    save: send<(key: string, text: string | null, ownerId: string) => void>('composer-drafts:save'),
    /** Resolves once all drafts that were saved before lie on the disk. */
    flush: request<() => void>('composer-drafts:flush'),
    /** Another window has saved one. */
    onSaved: push<{ readonly key: string; readonly text: string | null; readonly windowId: number }>(
      'composer-drafts:saved',
    ),
  },
}

interface OwnDrafts {
  readonly ownerId: string | null
  readonly texts: Readonly<Record<string, string>>
}

function readDrafts(value: unknown): OwnDrafts | undefined {
  const { ownerId, texts } = recordOf(value)
  if (typeof ownerId !== 'string') return undefined
  const own = Object.entries(recordOf(texts)).filter((entry): entry is [string, string] => typeof entry[1] === 'string')
  return { ownerId, texts: Object.fromEntries(own) }
}
