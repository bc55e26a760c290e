import type { HubSkill, Skill } from '@marnu/maker-shared/channels'

type Installed = Pick<Skill, 'name' | 'hubVersion' | 'hubScope'>

/** It was installed from there. By the same name, the catalogues can have different skills. */
export const isInstalledFrom = (skill: Installed, { name, scope }: HubSkill): boolean =>
  skill.name === name && skill.hubScope === scope

/** The later version of an installed skill. It may have been installed since the hub was asked. */
export const findUpdate = (skill: Installed, updates: readonly HubSkill[]): HubSkill | undefined =>
  updates.find((later) => isInstalledFrom(skill, later) && later.latestVersion !== skill.hubVersion)
