import { randomUUID } from 'node:crypto'
import type { FolderProgram, InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { type FolderJudgement, type FolderTrust, hashOf } from './folderTrust'

/** What lies in a folder for an agent, as its own tables tell. */
export interface FolderContents {
  /** Where the answer is kept. */
  readonly root: string
  /** Where answers can lie beside that. */
  readonly otherRoots?: readonly string[]
  readonly programs: readonly FolderProgram[]
  /** Something can't be compared with what was allowed: it is too much, or closed. */
  readonly hasUnread: boolean
}

export interface FolderGateOptions<Contents> {
  readonly workingDir: string
  readonly trust: Pick<FolderTrust, 'judge' | 'allow' | 'refuse' | 'leaveOut'>
  readonly read: () => Contents
  /** Whether the user has said yes elsewhere. Asked only where there is no answer here. */
  readonly wasAllowedElsewhere?: (contents: Contents) => boolean
}

export type JudgedFolder<Contents> = Contents & FolderJudgement

type Ask = (request: InteractionRequest) => Promise<InteractionDecision>

/** Lets an agent have what the folder brings along once the user has seen it, all of it and as it is now. */
export class FolderGate<Contents extends FolderContents> {
  readonly #options: FolderGateOptions<Contents>
  /** The user was asked for the process of now. */
  #wasAsked = false
  /** Just now. A process that starts in the same moment need not look through everything once more. */
  #recent: JudgedFolder<Contents> | undefined

  constructor(options: FolderGateOptions<Contents>) {
    this.#options = options
  }

  /** Nothing may start here before the user has answered. */
  mustAsk(): boolean {
    this.#recent = this.judge()
    setImmediate(() => {
      this.#recent = undefined
    })
    return this.#recent.verdict === 'unknown'
  }

  /** It holds nothing that the user has not allowed. */
  isTrusted(): boolean {
    return this.judge().verdict === 'allowed'
  }

  /** Whether what a process was started with no longer holds. */
  hasLost(wasTrusted: boolean): boolean {
    const { verdict, isAskedAgain } = this.judge()
    return wasTrusted ? verdict !== 'allowed' : verdict === 'unknown' && isAskedAgain
  }

  /** Asks the user where that is needed. A question that nobody answers is asked again for the next process. */
  async open(ask: Ask): Promise<Contents & { readonly isTrusted: boolean }> {
    this.#wasAsked = false
    let folder = this.#recent ?? this.judge()
    while (folder.verdict === 'unknown') {
      const isAllowed = await this.#ask(folder, ask)
      this.#wasAsked = true
      // What has changed while the user was thinking about it was not seen.
      folder = this.judge()
      if (!isAllowed) return { ...folder, isTrusted: false }
    }
    return { ...folder, isTrusted: folder.verdict === 'allowed' }
  }

  judge(): JudgedFolder<Contents> {
    const { trust, read, wasAllowedElsewhere } = this.#options
    const contents = read()
    const { root, otherRoots, programs, hasUnread } = contents
    const judgement = trust.judge(root, programs, otherRoots)
    const isKnown = judgement.verdict !== 'unknown' || judgement.wasAnswered
    const isAllowed = isKnown ? judgement.verdict === 'allowed' : wasAllowedElsewhere?.(contents)
    if (!isAllowed) return { ...contents, ...judgement }
    if (!isKnown) trust.allow(root, programs)
    // Nobody can tell whether it is still what was allowed.
    const verdict = hasUnread && !this.#wasAsked ? 'unknown' : 'allowed'
    return { ...contents, ...judgement, verdict }
  }

  async #ask(
    { root, otherRoots = [], programs, wasAllowedBefore }: JudgedFolder<Contents>,
    ask: Ask,
  ): Promise<boolean> {
    const { workingDir, trust } = this.#options
    const shown = withoutRepeats(programs)
    const answer = await ask({
      kind: 'folder_trust',
      requestId: randomUUID(),
      folder: workingDir,
      programs: shown,
      hasChanged: wasAllowedBefore,
    })
    const isAllowed = 'behavior' in answer && answer.behavior === 'allow'
    const isDismissed = 'reason' in answer
    if (isAllowed) trust.allow(root, shown)
    else if (isDismissed) for (const folder of new Set([root, ...otherRoots])) trust.leaveOut(folder, shown)
    else trust.refuse(root, shown)
    return isAllowed
  }
}

/** Another file often says the same: that of a work tree what the main one says. */
const withoutRepeats = (programs: readonly FolderProgram[]): readonly FolderProgram[] =>
  [...new Map(programs.toReversed().map((program) => [hashOf(program), program])).values()].toReversed()
