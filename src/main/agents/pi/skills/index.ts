import fs from 'node:fs'
import path from 'node:path'
import { isWithin, realPath } from '@marnu/host-files/places'
import type { OfferedSkill } from '../../../skills/types'
import { realPathWithin } from '../../customizations/customizationFiles'
import { projectRoot } from '../../customizations/customizationSources'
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
  /** Those of the app. */
  readonly skills?: readonly OfferedSkill[]
  /** The folders of those that no agent gets. */
  readonly switchedOff?: readonly string[]
}

/** pi finds its own skills by itself. It gets those of the app and of the other agents, too. */
export function skillsFor(
  { items, errors }: CustomizationItems,
  { ownFolder, isTrusted, skills: ofApp = [], switchedOff = [] }: SkillPlaces,
): PiSkills {
  const isOff = (item: CustomizationItem) => switchedOff.includes(realPath(folderOf(item)))
  const isOwn = (item: CustomizationItem) => isWithin(ownFolder, item.mdPath)
  const known = items.filter((item) => item.kind === 'skill' && (isTrusted || !isOfProject(item)))
  const offered = known.filter((item) => !isOff(item))
  const found = offered.filter(staysInside).slice(0, MAX_SKILLS)
  // pi would follow a link out of the project, so it may not look there by itself.
  const leadsOut = errors.some(({ agentKind, reason }) => agentKind === 'pi' && reason === 'outside')
  const mustNotLook =
    known.some((item) => item.agentKind === 'pi' && !isOwn(item) && isOff(item)) ||
    (isTrusted && (leadsOut || offered.some((item) => item.agentKind === 'pi' && !staysInside(item))))
  // As a whole it brings more than its folders.
  const own = fs.existsSync(ownFolder) && !known.some((item) => isOwn(item) && isOff(item)) ? [ownFolder] : []
  const given = found
    .filter((item) => (isOwn(item) ? !own.length : mustNotLook || item.agentKind !== 'pi'))
    .map(({ mdPath }) => mdPath)
  const appFolders = ofApp.map(({ folder }) => folder)
  const projectFolders = found.filter(isOfProject).map(folderOf)
  return {
    args: [
      ...(mustNotLook ? ['--no-skills'] : []),
      ...[...own, ...given, ...appFolders].flatMap((place) => ['--skill', place]),
    ],
    folders: [...own, ...found.map(folderOf), ...appFolders],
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
