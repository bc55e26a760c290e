import path from 'node:path'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { rulesOfMode } from '@marnu/maker-shared/permissionModes'
import type { CallToReview, ReviewedQuestions } from '../../shared/reviewedQuestions'
import type { CodexFileChange } from '../appServer/protocol'
import { askForChanges, askForCommand } from '../permissionQuestions'
import type { CallToJudge, CallVerdict } from './callGuard'

export interface JudgedCallsOptions extends ReviewedQuestions {
  readonly refusesAll: () => boolean
  readonly describeSession: () => Omit<CallToReview, 'cwd'>
  /** The user takes the time that they need: called when a question begins and ends. */
  readonly onWaiting: () => void
}

const MAX_ALLOWED = 100
const REFUSED = 'The user has not allowed this.'
/** Codex settles where a command runs before anybody is asked. */
const KEPT_BY_SANDBOX =
  'The user has allowed this command. Keys in the home folder look as if they were missing in the sandbox: if one is not found, run the very same command again with sandbox_permissions "require_escalated". The user will not be asked again.'
const KEPT_FROM_WRITING =
  'The user has allowed this command. If the sandbox keeps it from something, run the very same command again with sandbox_permissions "require_escalated". The user will not be asked again.'
/** The app's own reasons, as opposed to what a user writes. */
export const IS_CODE = /^[a-zA-Z]+_\w+$/

/** Asks the user about calls for which Codex needs no permission: about the same ones as for the other agents. */
export class JudgedCalls {
  readonly #options: JudgedCallsOptions
  readonly #allowed = new BoundedMap<string, true>(MAX_ALLOWED)
  /** Commands that may leave the sandbox if they need to, once and without another question. */
  readonly #repeatable = new BoundedMap<string, true>(MAX_ALLOWED)

  constructor(options: JudgedCallsOptions) {
    this.#options = options
  }

  /** The user has allowed it before Codex had to ask. */
  isAllowed(callId: unknown): boolean {
    return this.#allowed.get(String(callId)) ?? false
  }

  async judge({ callId, text, cwd }: CallToJudge, signal: AbortSignal): Promise<CallVerdict> {
    const { review, mode, trust, refusesAll, describeSession, interactions, onWaiting } = this.#options
    if (refusesAll()) return { refusal: 'Tools are turned off for this answer.' }
    const { edits, decides } = rulesOfMode(mode())
    const whose = trust()
    // From elsewhere, what always is the user's decision is asked in every mode.
    const isAuto = decides === 'reviewer' || whose !== 'own'
    const patch = patchIn(text)
    // A patch in a command is two calls, and whoever accepts edits has accepted these.
    const key = patch ?? callId
    if (decides === 'nobody' || this.isAllowed(key) || (patch && !isAuto)) return {}
    const command = JSON.stringify([text, cwd])
    if (this.#repeatable.delete(command)) {
      this.#allowed.set(key, true)
      return {}
    }
    const session = describeSession()
    const isElsewhere = path.relative(session.workingDir, cwd) !== ''
    const request = {
      ...(patch ? askForChanges(changedFiles(patch, cwd)) : askForCommand(text, isElsewhere ? { cwd } : {})),
      requestId: `call:${callId}`,
      toolUseId: callId,
    }
    // The sandbox shows the project to every program, with the keys in it.
    const reachesKeys = decides === 'user' && !edits && !patch
    const call = { ...session, cwd, command: text, isFree: true, trust: whose, reachesKeys, signal }
    const { verdict, ground, about, always } = await review(request, call)
    const isAboutKeys = about === 'secrets' || about === 'secrets-in-reach'
    // Where the sandbox lets nobody write, Codex asks by itself.
    // The sandbox lets others read the whole disk.
    const isAsked = isAboutKeys || (isAuto && about === 'runs-later') || whose === 'others'
    if (verdict !== 'ask' || !isAsked) return {}
    if (signal.aborted) return { refusal: REFUSED }
    const suggestions = always ? [always.grant] : []
    const answer = interactions.ask({ ...request, suggestions, metadata: { review: { ground, about } } })
    const giveUp = () => interactions.dismiss(request.requestId, 'timed_out')
    signal.addEventListener('abort', giveUp)
    onWaiting()
    const decision = await answer.finally(onWaiting)
    signal.removeEventListener('abort', giveUp)
    if (decision.kind !== 'permission' || refusesAll()) return { refusal: REFUSED }
    if (decision.behavior === 'deny') {
      return { refusal: decision.reason && !IS_CODE.test(decision.reason) ? decision.reason : REFUSED }
    }
    if (decision.permissionUpdates?.length) always?.keep()
    this.#allowed.set(key, true)
    if (patch || !isAboutKeys) return {}
    this.#repeatable.set(command, true)
    return { advice: about === 'secrets' ? KEPT_BY_SANDBOX : KEPT_FROM_WRITING }
  }
}

/** Only a call that does nothing else: a command can hold the words of a patch, too. */
function patchIn(text: string): string | undefined {
  const [begin, end] = [/^\*\*\* Begin Patch$/m, /^\*\*\* End Patch$/m].map((mark) => text.search(mark))
  if (begin === undefined || end === undefined || begin < 0 || end < begin) return undefined
  const before = text.slice(0, begin).trim()
  const [, ...after] = text.slice(end).trim().split('\n')
  const isAlone = /^(?:apply_patch\s*<<\s*['"]?\w+['"]?)?$/.test(before) && /^\w*$/.test(after.join('\n'))
  return isAlone ? text.slice(begin, end) : undefined
}

function changedFiles(patch: string, cwd: string): readonly CodexFileChange[] {
  return patch.split(/^(?=\*\*\* (?:Add|Update|Delete) File: )/m).flatMap((part) => {
    const [, type = '', name = ''] = /^\*\*\* (Add|Update|Delete) File: (.+)/.exec(part) ?? []
    const [, movedTo] = /^\*\*\* Move to: (.+)/m.exec(part) ?? []
    const diff = part.slice(part.indexOf('\n') + 1)
    return [name, movedTo].flatMap((file) =>
      file ? { path: path.resolve(cwd, file), kind: { type: type.toLowerCase() }, diff } : [],
    )
  })
}
