import fs from 'node:fs'
import path from 'node:path'
import { BRAND_IDENTITY, CURRENT_MARNU_REGION, legacyBrandUserDataDirNames } from '@marnu/maker-shared/brandIdentity'
import { ADOPTION_CHOICES, adoptionChannels } from '@marnu/maker-shared/channels'
import { requireEnum, requireString } from '../foundation/arguments'
import { findAdoptedConversation, forgetAdoptedConversation } from '../localDb'
import { isAdoptionOpen } from '../localDb/adoption/claimFile'
import { ownerDatabasePath } from '../localDb/databaseFiles'
import { legacyDatabasePath } from '../localDb/legacy/legacyPaths'
import { createLegacyNamespaceClaim } from '../localDb/legacy/namespaceClaim'
import type { Core } from './core'
import type { Data } from './data'
import { loadOnce } from './onDemand'
import type { Sessions } from './sessions'

/** What was made without an account goes along into one, if the user wants that. Who never signs in loads nothing of it. */
export function createAdoption({ shell, router, userDataDir, log }: Core) {
  const channels = adoptionChannels.adoption
  let isUsed = false
  const load = loadOnce(async () => {
    const { createProfileAdoption } = await import('../localDb/adoption')
    isUsed = true
    return createProfileAdoption({
      userDataDir,
      workersDir: shell.paths.workers,
      onChanged: (state) => router.push(channels.onStateChanged, state),
      log,
    })
  })
  router.serve(channels, {
    getState: async () => (isUsed ? (await load()).getState() : { step: 'none' }),
    async answer(_caller, questionId, answer) {
      const known = requireEnum(answer, [...ADOPTION_CHOICES, 'cancel'] as const, 'answer')
      const adoption = await load()
      adoption.answer(requireString(questionId, 'questionId'), known)
    },
    async isAdopted(_caller, ownerId) {
      const { readModelVisibilityAdoption } = await import('../localDb/adoption/profileOrigin')
      const found = readModelVisibilityAdoption(ownerDatabasePath(userDataDir, requireString(ownerId, 'ownerId')))
      return found === 'pending' ? null : found === 'adopted'
    },
  })
  return {
    load,
    async beforeOpening(ownerId: string): Promise<void> {
      if (isAdoptionOpen(userDataDir, ownerId)) await (await load()).settle(ownerId)
    },
  }
}

/**
 * Some builds succeed an earlier product, whose data the user may want to bring along. The app starts without it, and has it
 * with the next start.
 */
export function createLegacyData({ shell, router, accounts, readySteps, userDataDir, log }: Core) {
  const { paths, facts } = shell
  const channels = adoptionChannels.legacyMigration
  const isSuccessor = CURRENT_MARNU_REGION === 'cn'
  const isSandbox = shouldSkipLegacyMigrationForDevSandbox(facts.packaged, process.env.TOVRA_USER_DATA_DIR)
  if (!isSuccessor || isSandbox) {
    if (isSuccessor) log.info('legacy userData migration: dev userData override active, skipped')
    router.serve(channels, { getState: () => ({ phase: 'none' }), confirm() {}, decline() {} })
    return { beforeOpening: async () => {} }
  }
  const namespace = createLegacyNamespaceClaim(userDataDir)
  accounts.secrets.hasLegacyOwnerNamespaceClaim.set(namespace.hasLegacyOwnerNamespaceClaim)
  const load = loadOnce(async () => {
    const { createLegacyMigration } = await import('../localDb/legacy')
    return createLegacyMigration({
      userDataDir,
      legacyDirs: legacyBrandUserDataDirNames().map((name) => path.join(paths.config, name)),
      legacyDbPrefixes: BRAND_IDENTITY.legacyDbFilePrefixes,
      workersDir: paths.workers,
      migrationsDir: path.join(paths.app, 'dist/migrations'),
      namespace,
      onChanged: (state) => router.push(channels.onStateChanged, state),
      log,
    })
  })
  router.serve(channels, {
    getState: async () => (await load()).getState(),
    confirm: async () => (await load()).confirm(),
    decline: async () => (await load()).decline(),
  })
  accounts.onOwnerOpened(() => {
    const stay = new AbortController()
    const owner = accounts.getActiveAppSession().dataOwnerId
    if (owner !== null) accounts.secrets.migrateLegacySecretsForCloudOwner(owner)
    const takeBack = readySteps.add('data of an earlier version', () => {
      // The user may take any time to answer.
      const run = owner === null ? undefined : load().then((legacy) => legacy.runForUser(owner, stay.signal))
      run?.catch((error) => stay.signal.aborted || log.warn('earlier data was not looked for', { error }))
    })
    return () => {
      takeBack()
      stay.abort()
    }
  })
  return {
    async beforeOpening(ownerId: string): Promise<void> {
      if (fs.existsSync(legacyDatabasePath(ownerDatabasePath(userDataDir, ownerId)))) await (await load()).join(ownerId)
    },
  }
}

/** Who tries a version out in a folder of its own wants an empty one. */
const shouldSkipLegacyMigrationForDevSandbox = (isPackaged: boolean, userDataOverride: string | undefined) =>
  !isPackaged && Boolean(userDataOverride)

/**
 * An adopted session gets a conversation of its own before its agent hears anything new. Until then the agent's record is
 * the other owner's as well.
 */
export function ownAdoptedConversations(
  { log }: Core,
  { captureOwner, otherOwners }: Data,
  host: Sessions['sessionHost'],
) {
  return {
    async isShared(sessionId: string): Promise<boolean> {
      const adopted = await findAdoptedConversation(captureOwner().db, sessionId)
      return Boolean(adopted) && otherOwners.hasSession(sessionId)
    },
    async prepare(sessionId: string, nextClientId?: string): Promise<void> {
      const owner = captureOwner()
      if ((await findAdoptedConversation(owner.db, sessionId)) === undefined) return
      // Whoever is left alone with a conversation keeps it.
      if (!(await otherOwners.hasSession(sessionId))) return forgetAdoptedConversation(owner.db, sessionId)
      const { leaveAdoptedConversation } = await import('../sessions/history')
      await leaveAdoptedConversation({ host, logger: log }, owner, sessionId, nextClientId)
    },
  }
}
