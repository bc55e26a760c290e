/*
 * Ties the savepoint coordinator to the user's settings, which lie in one JSON file in the user
 * data folder. The router's get and set handlers and the coordinator share a single reader, so all
 * of them see the file's content in the same normalized form. No copy of the settings is held in
 * memory here.
 */
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import { GIT_SAFETY_MODES, turnChangeChannels } from '@marnu/maker-shared/channels'
import { parseJson } from '@marnu/maker-shared/records'
import { requireEnum, requireObject } from '../../foundation/arguments'
import { createLogger } from '../../foundation/logger'
import type { Router } from '../../foundation/router'
import type { Logger } from '../../foundation/types'
import { GitSnapshotCoordinator, type GitSnapshotCoordinatorOptions } from './coordinator'
import { normalizeGitSafetySettings } from './savepointSettings'

export { detectSensitivePath } from '../../foundation/sensitivePaths'
export { listSavepointRefs, listShadowSavepoints } from './savepointRefs'
export { createShadowSavepoint, listUnprotectedPaths } from './shadowSavepoints'
export { parseSnapshotCommit } from './trailers'

export interface SavepointsOptions
  extends Pick<
    GitSnapshotCoordinatorOptions,
    'findWorkingDir' | 'askUtilityModel' | 'locale' | 'watchActions' | 'turnStartLimitMs'
  > {
  readonly userDataDir: string
  readonly router: Pick<Router, 'serve'>
  readonly logger?: Logger
}

/** Savepoints around every turn, as the user's settings want them. */
export function createSavepoints({
  userDataDir,
  router,
  logger,
  ...others
}: SavepointsOptions): GitSnapshotCoordinator {
  const file = path.join(userDataDir, 'git-safety.json')
  // A file that isn't there counts as empty text, and the normalizing step decides what that
  // means.
  const readSettings = () => normalizeGitSafetySettings(parseJson(readAtomicFileSync(file) ?? ''))
  router.serve(turnChangeChannels.gitSafety, {
    get: readSettings,
    set(_caller, settings) {
      const mode = requireEnum(requireObject(settings, 'settings').mode, GIT_SAFETY_MODES, 'mode')
      // Only the checked mode is written; other fields that the caller sends don't reach the file.
      atomicWriteFileSync(file, JSON.stringify({ mode }))
      return readSettings()
    },
  })
  // The coordinator gets the reader and not a value, so it can ask again after a change.
  return new GitSnapshotCoordinator({ readSettings, logger: logger ?? createLogger('savepoints'), ...others })
}
