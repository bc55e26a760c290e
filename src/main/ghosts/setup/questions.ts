import { randomUUID } from 'node:crypto'
import type { GhostSetupAssessment } from '@marnu/maker-shared/ghosts/setup'
import { untilAborted } from '../../foundation/untilAborted'
import type { SessionRecords } from '../../sessions'
import type { InstalledGhost } from '../types'
import { toExplicitReauthInteractionAssessment, toReauthInteractionAssessment } from './assessment'

/** "suggested": also for rights that it misses. "anew": everything once more, though it is there. */
export type SetupOccasion = 'needed' | 'suggested' | 'anew'

interface SetupQuestion {
  readonly requestId: string
  readonly sessionId: string
  readonly ghostKey: string
  readonly occasion: SetupOccasion
  /** What the user has done since he was asked. */
  readonly used: Set<string>
  /** The user refused it, or nobody was there. */
  readonly settled: Promise<unknown>
  waiting: number
}

/** Null when there is nothing to ask for. */
function askedFor(
  assessment: GhostSetupAssessment,
  { occasion, used }: Pick<SetupQuestion, 'occasion' | 'used'>,
): GhostSetupAssessment | null {
  if (assessment.state === 'required') return assessment
  if (occasion === 'needed') return null
  return occasion === 'anew'
    ? toExplicitReauthInteractionAssessment(assessment, used)
    : toReauthInteractionAssessment(assessment)
}

interface SetupQuestionsDeps {
  readonly questions: Pick<SessionRecords['questions'], 'ask' | 'dismiss'>
  readonly assess: (ghost: InstalledGhost) => Promise<GhostSetupAssessment>
  readonly find: (ghostKey: string) => InstalledGhost | undefined
}

/** Asks the user, in the conversation that needs a plug-in, for what that one needs. */
export function createSetupQuestions({ questions, assess, find }: SetupQuestionsDeps) {
  const open = new Set<SetupQuestion>()

  function ask({ key, manifest }: InstalledGhost, sessionId: string, occasion: SetupOccasion): SetupQuestion {
    const asked = [...open].find((one) => one.ghostKey === key && one.sessionId === sessionId)
    if (asked) return asked
    const requestId = randomUUID()
    const request = { kind: 'plugin_setup', requestId, ghostKey: key, ghostName: manifest.name } as const
    const question: SetupQuestion = {
      ...{ requestId, sessionId, ghostKey: key, occasion, used: new Set(), waiting: 0 },
      settled: questions.ask(sessionId, request).finally(() => open.delete(question)),
    }
    open.add(question)
    return question
  }

  const withdraw = ({ sessionId, requestId }: SetupQuestion) =>
    questions.dismiss(sessionId, requestId, 'server_request_resolved')

  return {
    /** Resolves when it has all, or when the user would rather not. Calls at the same time share one question. */
    async ensure(
      ghost: InstalledGhost,
      sessionId: string,
      occasion: SetupOccasion,
      signal: AbortSignal,
    ): Promise<GhostSetupAssessment | null> {
      const before = askedFor(await assess(ghost), { occasion, used: new Set() })
      if (!before) return null
      signal.throwIfAborted()
      const question = ask(ghost, sessionId, occasion)
      question.waiting++
      try {
        await untilAborted(question.settled, signal)
      } finally {
        question.waiting--
        if (!question.waiting && open.has(question)) withdraw(question)
      }
      // It may have been changed or removed meanwhile.
      const now = find(ghost.key)
      return now ? askedFor(await assess(now), question) : before
    },

    /** What this question still asks for. */
    remainder(requestId: unknown, assessment: GhostSetupAssessment): GhostSetupAssessment {
      const question = [...open].find((one) => one.requestId === requestId)
      return (question && askedFor(assessment, question)) ?? assessment
    },

    noteUsed(ghostKey: string, actionId: string): void {
      for (const question of open) if (question.ghostKey === ghostKey) question.used.add(actionId)
    },

    isOpen: (ghostKey: string) => [...open].some((question) => question.ghostKey === ghostKey),

    /** Ends the questions that have got what they asked for, and those of a plug-in that is gone. */
    async settle(ghostKey: string): Promise<void> {
      const ghost = find(ghostKey)
      const assessment = ghost && (await assess(ghost))
      for (const question of [...open]) {
        if (question.ghostKey === ghostKey && !(assessment && askedFor(assessment, question))) withdraw(question)
      }
    },

    dispose(): void {
      for (const question of [...open]) withdraw(question)
    },
  }
}
