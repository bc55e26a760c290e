import path from 'node:path'
import type { FindPluginSkills } from '../../skills/types'
import type { GhostInstallations } from '../installed'
import type { InstalledGhost } from '../types'

interface Deps {
  readonly ghosts: Pick<GhostInstallations, 'list' | 'hasApprovedSkills'>
  /** Whether the sessions of a folder may use it. */
  readonly isUsable: (ghost: InstalledGhost, workingDir: string) => boolean
}

/** What plug-ins teach agents, from the copies that were checked when the user agreed to them. */
export const createGhostSkills =
  ({ ghosts, isUsable }: Deps): FindPluginSkills =>
  async (workingDir) => {
    const found = ghosts
      .list()
      .filter((ghost) => ghost.enabled && (workingDir === undefined || isUsable(ghost, workingDir)))
    const approved = await Promise.all(found.map((ghost) => ghost.manifest.skill && ghosts.hasApprovedSkills(ghost)))
    return found
      .filter((_, index) => approved[index])
      .flatMap(({ key, manifest, approvedSkillRoot = '' }) =>
        (manifest.skill?.items ?? []).map(({ name, dir }) => ({
          ...{ key, plugin: manifest.name, name, source: path.join(approvedSkillRoot, dir) },
        })),
      )
  }
