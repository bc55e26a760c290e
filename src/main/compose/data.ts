import path from 'node:path'
import { LOCAL_DATA_OWNER_ID } from '../accounts'
import { createDrafts } from '../drafts'
import { createOwnerCapture } from '../foundation/ownerWork'
import {
  createFatalStartupDialog,
  createLocalDb,
  createOtherOwners,
  registerDatabaseSizeWarning,
  type StartupResult,
} from '../localDb'
import { createMediaStore } from '../media'
import { createWorkspaceFiles } from '../workspace'
import { createAdoption, createLegacyData } from './adoption'
import type { Core } from './core'
import { createScheduledSlimming } from './storage'

export type Data = ReturnType<typeof createData>

/** What belongs to the data owner: the database and the files of messages. */
export function createData(core: Core) {
  const { shell, router, accounts, userDataDir, texts, quit, isPathAllowed, log, showNotice } = core
  const media = createMediaStore({ shell, router, userDataDir, isPathAllowed })
  const otherOwners = createOtherOwners({
    userDataDir,
    workersDir: shell.paths.workers,
    activeOwner: core.activeOwner,
    ownerDir: accounts.ownerDir,
  })
  const workspaceFiles = createWorkspaceFiles({
    router,
    accounts,
    isPathAllowed,
    findShared: otherOwners.findAttachments,
  })
  const dialogueRoot = path.join(userDataDir, 'dialogues')
  const slimming = createScheduledSlimming(core)
  const adoption = createAdoption(core)
  const legacyData = createLegacyData(core)
  const localDb = createLocalDb({
    userDataDir,
    migrationsDir: path.join(shell.paths.app, 'dist/migrations'),
    workersDir: shell.paths.workers,
    text: texts.t,
    dialogueWorkspaceRoots: [dialogueRoot],
    async beforeEnsureReady(ownerId) {
      await adoption.beforeOpening(ownerId)
      await legacyData.beforeOpening(ownerId)
      await slimming.beforeOpening(ownerId)
    },
    onReopened: (result) => void accept(result),
  })
  registerDatabaseSizeWarning(router, localDb.sizeWarning)
  quit.onQuit('database', () => localDb.dispose(), { last: true })
  const captureOwner = createOwnerCapture({ accounts, localDb, router })
  const drafts = createDrafts({ accounts, router, captureOwner })
  quit.onQuit('drafts', () => drafts.dispose(), { last: true })
  const showFatalDialog = createFatalStartupDialog({ dialogs: shell.dialogs, text: texts.t, logger: log })

  /** Tells the user what has become of the database. Without one the app can keep nothing and ends: the answer false. */
  async function accept(result: StartupResult): Promise<boolean> {
    if (!result.ready) {
      await showFatalDialog(result.error)
      shell.lifecycle.quit()
    } else if (result.notice) showNotice(result.notice.message)
    return result.ready
  }

  return {
    media,
    workspaceFiles: {
      stage: workspaceFiles.stage,
      stageFile: workspaceFiles.stageFile,
      /** Removes copies of what was attached to messages that are gone. A fork of their session may have it in a draft. */
      removeAttachments: (files: readonly string[]) =>
        workspaceFiles.removeAttachments(files.filter((file) => !drafts.hasFile(file))),
      /** Where those copies lie. */
      attachedDir: () => workspaceFiles.stagedAttachments.getChatAttachmentOwnerCacheRoot(core.activeOwner() ?? ''),
    },
    otherOwners,
    dialogueRoot,
    localDb,
    slimming,
    adoption,
    captureOwner,
    /** False when the database can't be opened, which the user has heard of then. Without that of the local owner the app ends. */
    async open(note: (result: StartupResult) => void): Promise<boolean> {
      const ownerId = core.activeOwner()
      if (ownerId === null) return false
      const result = await localDb.ensureReady(ownerId)
      note(result)
      if (result.ready || ownerId === LOCAL_DATA_OWNER_ID) return accept(result)
      await showFatalDialog(result.error)
      return false
    },
  }
}
