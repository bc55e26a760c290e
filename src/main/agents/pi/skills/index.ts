import fs from 'node:fs'
import path from 'node:path'
import { isWithin, realPathWithin } from '../../customizations/files'
import { projectRoot } from '../../customizations/sources'
import type { CustomizationItem, CustomizationItems } from '../../customizations/types'

/** pi tells its model of each. */
const MAX_SKILLS = 200

export interface PiSkills {
  /** For pi's command line. */
  readonly args: readonly string[]
  /** To read there is what a skill is for. */
  readonly folders: readonly string[]
  isOfProject(file: string): boolean
}

interface SkillPlaces {
  /** The user's own, for pi in the terminal. */
  readonly ownFolder: string
  /** The project may bring some along. */
  readonly isTrusted: boolean
}

/** pi finds its own skills by itself. It gets those of the other agents, too. */
export function skillsFor({ items, errors }: CustomizationItems, { ownFolder, isTrusted }: SkillPlaces): PiSkills {
  const offered = items.filter((item) => item.kind === 'skill' && (isTrusted || !isOfProject(item)))
  const skills = offered.filter(staysInside).slice(0, MAX_SKILLS)
  // pi would follow a link out of the project, so it may not look there by itself.
  const leadsOut = errors.some(({ engine, reason }) => engine === 'pi' && reason === 'outside')
  const mustNotLook = isTrusted && (leadsOut || offered.some((item) => item.engine === 'pi' && !staysInside(item)))
  const given = skills.filter(({ engine }) => mustNotLook || engine !== 'pi').map(({ mdPath }) => mdPath)
  const own = fs.existsSync(ownFolder) ? [ownFolder] : []
  const projectFolders = skills.filter(isOfProject).map(folderOf)
  return {
    args: [...(mustNotLook ? ['--no-skills'] : []), ...[...own, ...given].flatMap((place) => ['--skill', place])],
    folders: [...own, ...skills.map(folderOf)],
    isOfProject: (file) => projectFolders.some((folder) => isWithin(folder, file)),
  }
}

const folderOf = ({ mdPath }: CustomizationItem) => path.dirname(mdPath)

const isOfProject = ({ scope }: CustomizationItem) => scope === 'project' || scope === 'repo'

/** The user's own links may lead anywhere, a project's only within it. */
function staysInside({ mdPath, workingDir }: CustomizationItem): boolean {
  try {
    realPathWithin(mdPath, workingDir && projectRoot(workingDir))
    return true
  } catch {
    return false // It leads out, or nowhere.
  }
}
