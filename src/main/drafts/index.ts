import path from 'node:path'
import { draftChannels, MAX_DRAFT_LENGTH } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Accounts } from '../accounts'
import { requireString } from '../foundation/arguments'
import { createLogger } from '../foundation/logger'
import type { CaptureOwner } from '../foundation/ownerWork'
import { assertTrustedAppRendererEvent, type Router } from '../foundation/router'
import { DraftFolder } from './draftFolder'
import { MAX_KEY_LENGTH } from './limits'

export { DraftFolder }

export interface DraftsOptions {
  readonly accounts: Pick<Accounts, 'getActiveAppSession' | 'ownerDir'>
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
}

/** Keeps what is written in composers and not sent yet, for each owner apart. */
export function createDrafts({ accounts, router, captureOwner }: DraftsOptions) {
  const log = createLogger('drafts')
  const folders = new Map<string, DraftFolder>()

  const activeOwner = () => accounts.getActiveAppSession().dataOwnerId

  function draftsOfOwner(): DraftFolder {
    const ownerId = activeOwner()
    if (ownerId === null) throwIpcError('PRECONDITION_FAILED', 'no data owner is active')
    const drafts = folders.get(ownerId) ?? new DraftFolder(path.join(accounts.ownerDir(ownerId), 'drafts'), log)
    folders.set(ownerId, drafts)
    return drafts
  }

  const { composerDrafts } = draftChannels
  const stop = router.serve(composerDrafts, {
    readAll: () => {
      const ownerId = activeOwner()
      return { ownerId, texts: ownerId === null ? {} : draftsOfOwner().texts() }
    },
    save(caller, wantedKey, wantedText, ownerId) {
      assertTrustedAppRendererEvent(caller)
      const key = requireString(wantedKey, 'key', { maxLength: MAX_KEY_LENGTH })
      const rule = { allowEmpty: true, maxLength: MAX_DRAFT_LENGTH }
      const text = wantedText === null ? null : requireString(wantedText, 'text', rule)
      if (ownerId !== activeOwner()) {
        // The last words for an owner who has left since; who never was here has no drafts.
        folders.get(requireString(ownerId, 'ownerId'))?.save(key, text)
        return
      }
      if (!draftsOfOwner().save(key, text)) return
      const { window } = caller
      captureOwner().push(composerDrafts.onSaved, { key, text, windowId: window.id }, window)
    },
    flush: () => draftsOfOwner().flush(),
  })

  return {
    /** Whether a message that was not sent yet has this file. Its name is its own, and the draft may write its path in another way. */
    hasFile: (file: string): boolean =>
      Object.values(draftsOfOwner().texts()).some((text) => text.includes(path.basename(file))),
    /** Writes what is left. */
    async dispose(): Promise<void> {
      stop()
      await Promise.all([...folders.values()].map((drafts) => drafts.flush()))
    },
  }
}
