import type { InstalledGhost } from '../types'

export interface ApprovalOptions {
  /** Asks the user in a window. Fails where nobody is there. */
  readonly ask: (ghost: InstalledGhost, signal?: AbortSignal) => Promise<boolean>
  /** Remembers it with what the user has agreed to at the installation. */
  readonly approve: (key: string, revision: string) => Promise<boolean>
  readonly forget: (key: string) => Promise<void>
}

/** Whether a plug-in may begin turns by itself. The user is asked once: who has refused isn't asked again by the same one. */
export function createTaskApprovals({ ask, approve, forget }: ApprovalOptions) {
  const answers = new Map<string, { readonly revision: string; readonly answer: Promise<boolean> }>()
  /** Questions that the user has before him, by plug-in and revision. */
  const open = new Map<string, Promise<boolean>>()

  async function decide(ghost: InstalledGhost, signal?: AbortSignal): Promise<boolean> {
    if (!(await ask(ghost, signal))) return false
    return ghost.manifest.agent?.tasks ? approve(ghost.key, ghost.revision) : true
  }

  function askAnew(ghost: InstalledGhost, signal?: AbortSignal): Promise<boolean> {
    const question = `${ghost.key} ${ghost.revision}`
    const asked = open.get(question)
    if (asked) return asked
    const answer = decide(ghost, signal)
    open.set(question, answer)
    const close = () => open.delete(question)
    answer.then(close, close)
    answers.set(ghost.key, { revision: ghost.revision, answer })
    // What went wrong was no answer.
    answer.catch(() => answers.delete(ghost.key))
    return answer
  }

  return {
    /** For the user who has thought about it again. */
    askAnew,
    /** Like a no: the plug-in itself can't ask again. */
    async withdraw({ key, revision }: InstalledGhost): Promise<void> {
      answers.set(key, { revision, answer: Promise.resolve(false) })
      await forget(key)
    },
    mayBegin(ghost: InstalledGhost, signal?: AbortSignal): Promise<boolean> {
      if (ghost.taskCapabilityApproved) return Promise.resolve(true)
      const known = answers.get(ghost.key)
      return known?.revision === ghost.revision ? known.answer : askAnew(ghost, signal)
    },
  }
}
