import path from 'node:path'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { CallToReview, ReviewedQuestions } from '../../shared/reviewedQuestions'
import type { CodexFileChange } from '../appServer/protocol'
import { askForChanges, askForCommand } from '../permissionQuestions'
import type { CallToJudge } from './callGuard'

export interface JudgedCallsOptions extends ReviewedQuestions {
  readonly refusesAll: () => boolean
  readonly describeSession: () => Omit<CallToReview, 'cwd'>
  /** The user takes the time that they need: called when a question begins and ends. */
  readonly onWaiting: () => void
}

const MAX_ALLOWED = 100
const REFUSED = 'The user has not allowed this.'
/** The app's own reasons, as opposed to what a user writes. */
export const IS_CODE = /^[a-zA-Z]+_\w+$/

/** Asks the user about calls for which Codex needs no permission: about the same ones as for the other agents. */
export class JudgedCalls {
  readonly #options: JudgedCallsOptions
  readonly #allowed = new BoundedMap<string, true>(MAX_ALLOWED)

  constructor(options: JudgedCallsOptions) {
    this.#options = options
  }

  /** The user has allowed it before Codex had to ask. */
  isAllowed(callId: unknown): boolean {
    return this.#allowed.get(String(callId)) ?? false
  }

  /** Why the call may not be made; nothing when it may. */
  async judge({ callId, text }: CallToJudge): Promise<string | undefined> {
    const { review, mode, refusesAll, describeSession, interactions, onWaiting } = this.#options
    if (refusesAll()) return 'Tools are turned off for this answer.'
    const isAuto = mode() === 'auto'
    const [, patch] = text.split(/^\*\*\* Begin Patch$/m, 2)
    // A patch in a command is two calls, and whoever accepts edits has accepted these.
    const key = patch ?? callId
    if (mode() === 'bypassPermissions' || this.isAllowed(key) || (patch && !isAuto)) return undefined
    const session = describeSession()
    const request = {
      ...(patch ? askForChanges(changedFiles(patch, session.workingDir)) : askForCommand(text)),
      requestId: `call:${callId}`,
      toolUseId: callId,
    }
    const { signal } = new AbortController()
    const call = { ...session, cwd: session.workingDir, command: text, isFree: true, signal }
    const { verdict, ground, about } = await review(request, call)
    // Where the sandbox lets nobody write, Codex asks by itself.
    if (verdict !== 'ask' || !(about === 'secrets' || (isAuto && about === 'runs-later'))) return undefined
    const answer = interactions.ask({ ...request, metadata: { review: { ground, about } } })
    onWaiting()
    const decision = await answer.finally(onWaiting)
    if (decision.kind !== 'permission' || refusesAll()) return REFUSED
    if (decision.behavior === 'deny') {
      return decision.reason && !IS_CODE.test(decision.reason) ? decision.reason : REFUSED
    }
    this.#allowed.set(key, true)
    return undefined
  }
}

function changedFiles(patch: string, workingDir: string): readonly CodexFileChange[] {
  return patch.split(/^(?=\*\*\* (?:Add|Update|Delete) File: )/m).flatMap((part) => {
    const [, type = '', name = ''] = /^\*\*\* (Add|Update|Delete) File: (.+)/.exec(part) ?? []
    const [, movedTo] = /^\*\*\* Move to: (.+)/m.exec(part) ?? []
    const diff = part.slice(part.indexOf('\n') + 1)
    return [name, movedTo].flatMap((file) =>
      file ? { path: path.resolve(workingDir, file), kind: { type: type.toLowerCase() }, diff } : [],
    )
  })
}
