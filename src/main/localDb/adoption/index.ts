import fs from 'node:fs'
import path from 'node:path'
import type { AdoptionChoice, AdoptionQuestion, AdoptionState } from '@marnu/maker-shared/channels'
import { AuthApiError } from '../../accounts'
import { errorText } from '../../foundation/errorCode'
import { askThread } from '../../foundation/threads'
import type { Logger } from '../../foundation/types'
import { ownerDatabasePath } from '../databaseFiles'
import { type AdoptionAnswer, createAdoptionQuestion } from './adoptionQuestion'
import { claimMarkerPath, isAdoptionOpen, LOCAL_PROFILE_DATA_OWNER_ID, readClaim } from './claimFile'
import type { AdoptionAnswers, AdoptionWork } from './threadWork'

/** Many times what the largest databases take. */
const ADOPTION_LIMIT_MS = 3 * 60 * 60_000

export interface ProfileAdoptionOptions {
  readonly userDataDir: string
  readonly workersDir: string
  readonly onChanged: (state: AdoptionState) => void
  readonly log: Pick<Logger, 'info' | 'warn'>
}

/** The way of what was made without an account into an account. */
export interface ProfileAdoption {
  /**
   * What the account begins with on this computer. Asks the user where that is open; answers "begin-empty" at once where
   * there is nothing to bring along, or where the account has data here already. Fails when the user wants neither.
   */
  decide(ownerId: string, signal: AbortSignal): Promise<AdoptionChoice>
  /** Whether the user would be asked. */
  isUndecided(ownerId: string): Promise<boolean>
  /**
   * To be called while nobody's data is open, and before the next owner is committed. It lasts once his data is opened; any
   * other owner's opening takes it back. What goes wrong the user is asked about, and fails where they give up.
   */
  adoptLocalProfile(ownerId: string, choice: AdoptionChoice, signal: AbortSignal): Promise<void>
  /** Before an owner's data is opened, where `isAdoptionOpen` says so. */
  settle(ownerId: string): Promise<void>
  readonly getState: () => AdoptionState
  readonly answer: (questionId: string, answer: AdoptionAnswer) => void
}

export function createProfileAdoption(options: ProfileAdoptionOptions): ProfileAdoption {
  const { userDataDir, workersDir, log } = options
  const question = createAdoptionQuestion(options.onChanged)

  const inThread = <Work extends AdoptionWork>(work: Work, signal?: AbortSignal) =>
    askThread<AdoptionAnswers[Work['kind']]>(path.join(workersDir, 'profileAdoption.js'), work, {
      limitMs: ADOPTION_LIMIT_MS,
      ...(signal && { signal }),
    })

  const measure = () => inThread({ kind: 'measure', userDataDir })

  async function settle(ownerId: string | null): Promise<void> {
    await inThread({ kind: 'settle', userDataDir, ownerId })
  }

  /** Null: there is nothing to decide. */
  async function findOffer(ownerId: string): Promise<Omit<AdoptionQuestion, 'id' | 'failure'> | null> {
    const exists = (owner: string) => fs.existsSync(ownerDatabasePath(userDataDir, owner))
    if (ownerId === LOCAL_PROFILE_DATA_OWNER_ID || !exists(LOCAL_PROFILE_DATA_OWNER_ID)) return null
    // An adoption that was cut off before anybody had it doesn't count.
    if (isAdoptionOpen(userDataDir, null)) await settle(null)
    if (readClaim(claimMarkerPath(userDataDir)) !== null || exists(ownerId)) return null
    const { hasKeys, ...offer } = await measure()
    return offer.sessions > 0 || hasKeys ? offer : null
  }

  async function ask(about: Omit<AdoptionQuestion, 'id'>, signal: AbortSignal): Promise<AdoptionChoice> {
    const answer = await question.ask(about, signal)
    if (answer === 'cancel') throw new AuthApiError('AUTH_FLOW_SUPERSEDED', 409, 'The user has gone back')
    return answer
  }

  async function copy(ownerId: string, signal: AbortSignal): Promise<void> {
    const progress = new SharedArrayBuffer(4)
    const stopTelling = question.follow(() => Atomics.load(new Int32Array(progress), 0) / 1000)
    try {
      const outcome = await inThread({ kind: 'adopt', userDataDir, ownerId, progress }, signal)
      log.info('local profile adoption', { outcome })
    } finally {
      stopTelling()
    }
  }

  return {
    async decide(ownerId, signal) {
      const offer = await findOffer(ownerId)
      return offer ? ask({ ...offer, failure: null }, signal) : 'begin-empty'
    },
    isUndecided: async (ownerId) => (await findOffer(ownerId)) !== null,

    async adoptLocalProfile(ownerId, choice, signal) {
      for (let wanted = choice; wanted === 'adopt'; ) {
        try {
          return await copy(ownerId, signal)
        } catch (error) {
          signal.throwIfAborted()
          log.warn('the local profile could not be adopted', { error: errorText(error) })
          const { sessions, bytes } = await measure()
          wanted = await ask({ sessions, bytes, failure: lacksSpace(error) ? 'no-space' : 'failed' }, signal)
        }
      }
    },

    settle,
    getState: question.current,
    answer: question.answer,
  }
}

const lacksSpace = (error: unknown) => /ENOSPC|EDQUOT|disk is full/.test(errorText(error))
