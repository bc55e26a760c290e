import path from 'node:path'
import { isWithin, realPath } from '@marnu/host-files/places'
import type { Skill } from '@marnu/maker-shared/channels'
import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { SkillActivation } from './activation'
import type { KeptSkills } from './kept'
import { readSkillText } from './package'
import { preparePlugin } from './plugin'
import type { PluginSkills } from './pluginSkills'
import type { SkillOffer } from './types'

type OwnSkill = Omit<Skill, 'agents' | 'isEnabled'> & { readonly description: string }

export interface OwnSkillsOptions {
  readonly kept: KeptSkills
  readonly ofPlugins: PluginSkills
  /** The folders of the skills that come with the app. */
  readonly builtIn: readonly string[]
  readonly activation: SkillActivation
  /** Where Claude Code finds them. */
  readonly plugin: string
  /** Of the hub that is set now. */
  readonly hubAddress: () => string | null
  readonly log: Logger
}

/** The skills that the app itself gives to the agents: its own, those that it keeps for the user, and those of plug-ins. */
export class OwnSkills {
  readonly #options: OwnSkillsOptions
  readonly #inOrder = createWorkQueue()

  constructor(options: OwnSkillsOptions) {
    this.#options = options
  }

  /** Of plug-ins only those that may be used in the folder; without one all. */
  async list(workingDir?: string): Promise<readonly OwnSkill[]> {
    const { kept, builtIn, hubAddress, ofPlugins } = this.#options
    const address = hubAddress()
    const names = await kept.names()
    const taken = [...names, ...builtIn.map((folder) => path.basename(folder))]
    const skills = await Promise.all([
      ...builtIn.map((folder) => this.#describe({ folder, origin: 'built-in' })),
      ...names.map(async (name) => {
        const { source, hub, links = [] } = kept.records.read(name) ?? {}
        const isFromHub = hub !== undefined && hub.address === address
        const isInTerminals = await kept.isInTerminals(name, links)
        const folder = kept.folderOf(name)
        return this.#describe({
          folder,
          origin: 'app',
          isInTerminals,
          ...(source && { source }),
          ...(isFromHub && { hubVersion: hub.version, hubScope: hub.scope }),
        })
      }),
      ...(await ofPlugins.list(taken, workingDir)).map((skill) => this.#describe({ ...skill, origin: 'plugin' })),
    ])
    return skills.flat()
  }

  /** What agents get that start now. Several can start at once. */
  offer(workingDir = ''): Promise<SkillOffer> {
    return this.#inOrder(() => this.#offer(workingDir))
  }

  async #offer(workingDir: string): Promise<SkillOffer> {
    const { activation, kept, ofPlugins, plugin } = this.#options
    const isEnabled = activation.reader()
    const all = await this.list(workingDir)
    // Those in the terminals are found there by the agents of the app, too.
    const skills = all.filter(({ folder, isInTerminals }) => !isInTerminals && isEnabled(folder))
    const links = all.flatMap(({ name, folder, origin, isInTerminals }) => {
      if (!isInTerminals || isEnabled(folder)) return []
      return origin === 'plugin' ? ofPlugins.linksTo(folder) : (kept.records.read(name)?.links ?? [])
    })
    const off = [...new Set([...activation.switchedOff(), ...links])]
    const switchedOff = [...off, ...copiesInWorktree(off, workingDir)]
    if (!skills.length) return { skills, switchedOff }
    return { skills, switchedOff, plugin: await preparePlugin(plugin, skills) }
  }

  /** Nothing for one that has just gone. */
  async #describe(place: Omit<OwnSkill, 'name' | 'description'>): Promise<readonly OwnSkill[]> {
    try {
      const { description, parseError: problem } = await readSkillText(place.folder)
      return [{ ...place, name: path.basename(place.folder), description, ...(problem && { problem }) }]
    } catch (error) {
      this.#options.log.warn('a skill could not be read', { folder: place.folder, error: errorText(error) })
      return []
    }
  }
}

/** A worktree of the app has its own copies of the skills of its project. What is off there is off here. */
function copiesInWorktree(off: readonly string[], workingDir: string): readonly string[] {
  const worktree = managedWorktreePlace(realPath(workingDir))
  if (!worktree) return []
  const { baseRepo, root } = worktree
  return off
    .filter((folder) => isWithin(baseRepo, folder) && !managedWorktreePlace(folder))
    .map((folder) => path.join(root, path.relative(baseRepo, folder)))
}
