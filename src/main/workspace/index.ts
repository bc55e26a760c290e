/*
 * Answers the file channels of the router and keeps the attachments of messages. What a caller
 * sends is checked first, and the work then goes to the file lister, the reference resolver or the
 * store of staged attachments. Attachments belong to a data owner who can change while a copy is
 * being written, so `captureOwner` notes the owner before the work and its `isCurrent` is asked
 * again later. The channel for attachments and the returned object both stage through `stageFile`.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { fileChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { type Accounts, LOCAL_DATA_OWNER_ID } from '../accounts'
import { requireObject, requireString } from '../foundation/arguments'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import { PATH_REFUSED_TEXT, type PathGuard } from '../foundation/requests'
import type { Router } from '../foundation/router'
import { createStops } from '../foundation/stops'
import { MAX_ATTACHMENT_BYTES } from './attachments/limits'
import { createStagedAttachments, type StagedAttachments } from './attachments/stagedAttachments'
import { createFileLister } from './files/lookup/fileListing'
import { createReferenceResolver, NOTHING_FOUND } from './files/lookup/fileReferences'
import { MAX_REFERENCES_AT_ONCE } from './files/lookup/limits'

export { findRipgrep } from './files/ripgrep'
export { lookWithGitNow, programsForLooks, readSettingsNow, repositoryPrograms } from './git'

export interface WorkspaceFilesOptions {
  readonly router: Pick<Router, 'handle'>
  readonly accounts: Pick<
    Accounts,
    'getActiveAppSession' | 'isAppSessionBoundaryPending' | 'activeOwnerScopeKey' | 'isOwnerScopeCurrent' | 'ownerDir'
  >
  /**
   * Asked about each working directory in `requireFolder`, and handed on to the reference
   * resolver.
   */
  readonly isPathAllowed: PathGuard
  /** Those of the copies of attachments that another data owner needs. */
  readonly findShared?: (files: readonly string[]) => Promise<ReadonlySet<string>>
}

export interface WorkspaceFiles {
  readonly stagedAttachments: StagedAttachments
  /** Keeps a file that belongs to a message. */
  stage(name: string, data: Uint8Array): Promise<{ readonly path: string }>
  /** The same for one of any size, which `copyTo` writes to a new place. */
  stageFile(name: string, size: number, copyTo: (file: string) => Promise<void>): Promise<{ readonly path: string }>
  /** Removes copies of attachments; other files it leaves alone. */
  removeAttachments(filePaths: readonly unknown[]): Promise<void>
  /**
   * Takes back the channel handlers that were registered; staged files stay where they are.
   */
  dispose(): void
}

/** What composer and chat ask about the files of a working directory, and what they attach to messages. */
export function createWorkspaceFiles(options: WorkspaceFilesOptions): WorkspaceFiles {
  const { router, accounts, isPathAllowed } = options
  const log = createLogger('workspace-files')
  const listAllFiles = createFileLister()
  const resolveReferences = createReferenceResolver({ listAllFiles, isPathAllowed })
  const stagedAttachments = createStagedAttachments(accounts.ownerDir, log)

  // Every working directory from a channel passes here before it is used. The result is in normal
  // form, so `/work/app/` and `/work/app` become the same folder.
  function requireFolder(value: unknown, name: string): string {
    const folder = requireString(value, name, { maxLength: 4096 })
    if (!path.isAbsolute(folder)) throwIpcError('INVALID_PARAMS', `${name} must be an absolute path`)
    if (!isPathAllowed(folder)) throwIpcError('PERMISSION_DENIED', PATH_REFUSED_TEXT)
    return path.resolve(folder)
  }

  /** Whose attachment it is, and whether that is still so. */
  function captureOwner() {
    const ownerId = accounts.getActiveAppSession().dataOwnerId
    // While a change of session is pending nobody counts as the owner. Staging then fails, and
    // removing does nothing.
    if (ownerId === null || accounts.isAppSessionBoundaryPending()) return null
    // The key is read now and not inside `isCurrent`, which would otherwise compare the active
    // scope with itself.
    const scope = accounts.activeOwnerScopeKey()
    return { ownerId, isCurrent: () => accounts.isOwnerScopeCurrent(scope) }
  }

  async function stageFile(name: string, size: number, copyTo: (file: string) => Promise<void>) {
    const owner = captureOwner()
    if (!owner) return throwIpcError('PRECONDITION_FAILED', 'an attachment needs a stable data owner')
    const { ownerId } = owner
    const staged = await stagedAttachments.stageLocalFileToCache({
      ownerId,
      suggestedName: name,
      copyTo,
      expectedSize: BigInt(size),
    })
    // Writing the copy takes time. If the owner changed meanwhile, the copy is removed again
    // before the error, so no file stays behind that no message knows of. No `canRemove` is passed
    // here, since the owner is known to be no longer current.
    if (owner.isCurrent()) return { path: staged }
    await stagedAttachments.cleanupOwnedUnpersistedStagedChatAttachments({ ownerId, filePaths: [staged] })
    return throwIpcError('PRECONDITION_FAILED', 'the data owner changed while a file was attached')
  }

  // The flag `wx` makes the write fail when the file already exists, so an earlier attachment
  // isn't overwritten.
  const stage = (name: string, data: Uint8Array) =>
    stageFile(name, data.length, (file) => fs.writeFile(file, data, { flag: 'wx' }))

  /** Of the active owner, and of those others whose files can have been adopted. */
  async function removeAttachments(files: readonly unknown[], others: readonly string[] = []): Promise<void> {
    const owner = captureOwner()
    if (!owner) return
    // The set keeps the local owner from being handled twice when it is also the active one.
    for (const ownerId of new Set([owner.ownerId, ...others])) {
      const staged = files.filter((file) => stagedAttachments.isStagedFor(ownerId, file))
      // Asked only when this owner has staged files in the list. With `a` and `b` staged and `b`
      // shared, only `a` goes to the cleanup. Without `findShared` nothing counts as shared.
      const shared = staged.length ? await options.findShared?.(staged) : undefined
      // `canRemove` receives the function and not its answer, so the cleanup can ask about the
      // owner at the time it removes.
      await stagedAttachments.cleanupOwnedUnpersistedStagedChatAttachments({
        ownerId,
        filePaths: staged.filter((file) => !shared?.has(file)),
        canRemove: owner.isCurrent,
      })
    }
  }

  const stops = createStops()
  stops.add(
    router.handle(fileChannels.fileBrowser.listAllFiles, async (_caller, place) => {
      // Stands outside the `try`: a folder that is refused rejects the call, while a listing that
      // fails is answered with no files and the text of the error.
      const workdir = requireFolder(requireObject(place, 'place').workdir, 'workdir')
      try {
        return await listAllFiles(workdir)
      } catch (error) {
        return { files: [], truncated: false, error: errorText(error) }
      }
    }),
    router.handle(fileChannels.resolvePath, async (_caller, reference) => {
      const { href, workingDir } = requireObject(reference, 'reference')
      const asked = requireString(href, 'href', { maxLength: 4096 })
      // The resolver takes lists, so a single reference goes in as a list of one and is looked up
      // in the answers by the same text.
      const answers = await resolveReferences([asked], requireFolder(workingDir, 'workingDir'))
      return answers.get(asked) ?? NOTHING_FOUND
    }),
    router.handle(fileChannels.resolvePathBatch, async (_caller, references) => {
      const { hrefs, workingDir } = requireObject(references, 'references')
      // The length is checked before the entries are, so an overlong list is turned away at once.
      if (!Array.isArray(hrefs) || hrefs.length > MAX_REFERENCES_AT_ONCE) {
        return throwIpcError('INVALID_PARAMS', `hrefs must be a list of at most ${MAX_REFERENCES_AT_ONCE}`)
      }
      // One entry that is no valid string rejects the whole batch.
      const asked = hrefs.map((href) => requireString(href, 'href', { maxLength: 4096 }))
      // The answers become a plain object with the references as keys, so a reference asked twice
      // appears once.
      return Object.fromEntries(await resolveReferences(asked, requireFolder(workingDir, 'workingDir')))
    }),
    router.handle(fileChannels.stageChatAttachment, (_caller, attachment) => {
      const { name, data } = requireObject(attachment, 'attachment')
      // An empty name is accepted, because it is only the suggestion for the stored file's name.
      const suggested = requireString(name, 'name', { allowEmpty: true, maxLength: 4096 })
      return stage(suggested, requireBytes(data, 'data'))
    }),
    router.handle(fileChannels.cleanupStagedChatAttachments, async (_caller, filePaths) => {
      // Anything but a list is ignored without an error. Over this channel only files of the
      // active owner are removed.
      if (Array.isArray(filePaths)) await removeAttachments(filePaths)
    }),
  )

  return {
    stagedAttachments,
    stage,
    stageFile,
    // Calls from the main process also cover the local data owner, whose files the active one can
    // have adopted.
    removeAttachments: (filePaths) => removeAttachments(filePaths, [LOCAL_DATA_OWNER_ID]),
    dispose: stops.dispose,
  }
}

function requireBytes(value: unknown, name: string): Uint8Array {
  if (!(value instanceof Uint8Array)) return throwIpcError('INVALID_PARAMS', `${name} must be bytes`)
  // This limit holds for bytes that arrive over the channel; `stageFile` takes a file of any size.
  if (value.length > MAX_ATTACHMENT_BYTES) throwIpcError('INVALID_PARAMS', `${name} is too large`)
  return value
}
