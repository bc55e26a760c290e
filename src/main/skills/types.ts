/** A skill that the app gives to every agent. */
export interface OfferedSkill {
  readonly name: string
  readonly description: string
  readonly folder: string
}

export interface SkillOffer {
  readonly skills: readonly OfferedSkill[]
  /** The same skills, as Claude Code takes them: a plug-in. */
  readonly plugin?: string
  /** Folders of skills that the agents would find by themselves, and that the user has switched off. */
  readonly switchedOff: readonly string[]
}

/** What an agent gets when its process starts in a folder. */
export type FindSkills = (workingDir?: string) => Promise<SkillOffer>
