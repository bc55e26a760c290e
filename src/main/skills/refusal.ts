import type { SkillFailure, SkillRefusal } from '@marnu/maker-shared/channels'

/** Something that the user can put right. */
export class SkillError extends Error {
  readonly refusal: SkillRefusal

  constructor(failure: SkillFailure, path?: string, said?: string) {
    super([failure, path, said].filter(Boolean).join(': '))
    this.refusal = { ok: false, failure, ...(path && { path }), ...(said && { said }) }
  }
}

/** What the user can put right is an answer; all else stays an error. */
export function refusalOf(error: unknown): SkillRefusal {
  if (error instanceof SkillError) return error.refusal
  throw error
}
