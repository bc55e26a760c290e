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

/** A skill that a plug-in brings along. */
export interface PluginSkill {
  /** Of the plug-in. */
  readonly key: string
  /** The plug-in's name. */
  readonly plugin: string
  readonly name: string
  /** Its files as the user has agreed to them; another folder for another version. */
  readonly source: string
}

/** Those that agents may have in a folder; without one all of them. */
export type FindPluginSkills = (workingDir?: string) => Promise<readonly PluginSkill[]>

/** What an agent gets when its process starts in a folder. */
export type FindSkills = (workingDir?: string) => Promise<SkillOffer>
