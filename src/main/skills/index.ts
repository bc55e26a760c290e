/*
 * Builds the main process's side of skill management and answers the page's requests about it.
 * Start-up puts the shipped skills in place and ends half-done changes before any request is
 * served. A list merges what the agents find by themselves with the app's own skills and remembers
 * the paths it has shown; reading or switching a skill is allowed only for those. Creating,
 * saving, importing and removing pass through one wrapper, which turns failures into refusals and
 * announces success to the agents and the page.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import {
  type Customization,
  type HubScope,
  type SkillDraft,
  type SkillResult,
  skillChannels,
} from '@marnu/maker-shared/channels'
import { groupBy } from '@marnu/maker-shared/groupBy'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { SecretIo } from '../accounts/types'
import type { LiveSession } from '../engine'
import { requireBoolean, requireObject, requireString } from '../foundation/arguments'
import { errorCode, errorText } from '../foundation/errorCode'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import type { Logger } from '../foundation/types'
import { SkillActivation } from './activation'
import { placeBuiltInSkills } from './builtIn'
import { createSkillHub } from './hub'
import { KeptSkills } from './kept'
import type { SkillLibrary } from './learning/types'
import { listSkills } from './list'
import { OwnSkills } from './own'
import { previewOf, readPackage, readSkillText } from './package'
import { PluginSkills } from './pluginSkills'
import { refusalOf } from './refusal'
import { readFiles, type SkillFile } from './skillFiles'
import { skillPlaces } from './skillPlaces'
import type { FindPluginSkills, FindSkills } from './types'
import { createSkillUsage } from './usage'

export interface SkillsOptions {
  readonly router: Pick<Router, 'serve' | 'push'>
  readonly userDataDir: string
  readonly settingsDir: () => string
  /** The skills that come with the app. */
  readonly shipped: string
  /** The skills that the agents find by themselves, those of the user and of these folders. */
  readonly findOthers: (workingDirs: readonly string[]) => Promise<readonly Customization[]>
  /** Where they look for the user's when they run in a terminal. */
  readonly terminalFolders: () => Promise<readonly string[]>
  readonly findOfPlugins: FindPluginSkills
  /** For what is installed from a hub. */
  readonly fetch: typeof globalThis.fetch
  readonly secrets: SecretIo
  readonly captureOwner: CaptureOwner
  /** Agents learn of their skills when their process starts. */
  readonly onChanged: () => void
  readonly log: Logger
}

export interface Skills {
  readonly find: FindSkills
  /** The user's skills, for what the app learns. */
  readonly library: SkillLibrary
  /** The files of a skill in the hub. */
  readonly readPublished: (name: string, scope: HubScope) => Promise<readonly SkillFile[]>
  /** What sessions do, so that the use of skills is known. */
  readonly noteEvent: (session: LiveSession, event: SessionEvent) => void
  /** Plug-ins have come, gone or changed. */
  readonly notePluginsChanged: () => void
  dispose(): Promise<void>
}

const MAX_FOLDERS = 100

/** The skills that the app keeps for all agents, and which of all skills are switched off. */
export async function createSkills(options: SkillsOptions): Promise<Skills> {
  const { router, userDataDir, shipped, log } = options
  const places = skillPlaces(userDataDir)
  const activation = new SkillActivation(places, log)
  // Not caught: where this folder cannot be read, createSkills itself rejects. The names serve
  // twice, as names that the user's skills may not take and as the folders of the built-in skills.
  const shippedNames = await fs.readdir(shipped)
  const kept = new KeptSkills({
    ...options,
    places,
    activation,
    isReserved: async (name) => shippedNames.includes(name),
  })
  // Resolves to full paths or, when placing them fails, to an empty list, so start-up goes on
  // without the built-in skills. With the names a and b and the folder /x it gives /x/a and /x/b.
  const builtIn = await placeBuiltInSkills(shipped, places.builtIn).then(
    (folder) => shippedNames.map((name) => path.join(folder, name)),
    (error) => {
      log.error('the skills of the app could not be put in place', { error: errorText(error) })
      return []
    },
  )
  // The skills that are whole serve all the same.
  await kept.repair().catch((error) => log.warn('unfinished changes of skills stay', { error: errorText(error) }))
  const ofPlugins = new PluginSkills({ ...options, places, find: options.findOfPlugins })
  const own = new OwnSkills({
    kept,
    ofPlugins,
    builtIn,
    activation,
    plugin: places.plugin,
    // A function rather than the address, because hub is a const that is only set further down:
    // reading it here at once would throw.
    hubAddress: () => hub.address(),
    log,
  })
  /** By key: every path by which a skill was found. */
  const found = new Map<string, readonly string[]>()

  async function list(workingDirs: readonly string[]) {
    const [others, ownSkills] = await Promise.all([options.findOthers(workingDirs), own.list()])
    const keyOf = (place: string) => activation.keyOf(place)
    const paths = [...others.map(({ absolutePath }) => absolutePath), ...ownSkills.map(({ folder }) => folder)]
    // Another window may show the skills of other projects.
    for (const [key, same] of groupBy(paths, keyOf)) found.set(key, [...new Set([...(found.get(key) ?? []), ...same])])
    return listSkills({ found: others, own: ownSkills, keyOf, isEnabled: activation.reader() })
  }

  /** Only what a list has shown: a page reads no other folders this way. */
  function requireFound(folder: unknown) {
    // The place is turned into a key first, so another path to the same skill is accepted as long
    // as its key was listed. The caller gets back the path it gave and every path known under that
    // key.
    const place = requireString(folder, 'folder')
    const paths = found.get(activation.keyOf(place))
    return paths ? { place, paths } : throwIpcError('NOT_FOUND', 'there is no such skill')
  }

  function noteChange(): void {
    options.onChanged()
    router.push(skillChannels.skills.onChanged, undefined)
  }

  // Takes a promise that is already running, so arguments must be checked before the call: what a
  // failed check throws there rejects the request, while what the work throws becomes a refusal.
  // The name in the result is the one the skill has afterwards.
  async function change(name: string, work: Promise<void>): Promise<SkillResult> {
    try {
      await work
      noteChange()
      return { ok: true, name }
    } catch (error) {
      return refusalOf(error)
    }
  }

  const usage = createSkillUsage({ ...options, kept })
  const hub = createSkillHub({ ...options, places, kept, change })
  const stopServing = router.serve(skillChannels, {
    skillhub: hub.handlers,
    skills: {
      list: (_, workingDirs) => list(requireFolders(workingDirs)),
      async read(_, folder) {
        const { place } = requireFound(folder)
        const { name, description, instructions } = await readSkillText(place).catch(explainGone)
        return { name, description, instructions }
      },
      async readUse(_, given) {
        const name = requireString(given, 'name')
        return (await kept.names()).includes(name)
          ? usage.read(name)
          : throwIpcError('NOT_FOUND', 'there is no such skill')
      },
      async setEnabled(_, folder, isEnabled) {
        const { place, paths } = requireFound(folder)
        // All paths found under the key go along, because one skill can be reached by several.
        // This does not pass through change: a failure rejects the request instead of coming back
        // as a refusal, and nothing is announced.
        await activation.setEnabled(place, requireBoolean(isEnabled, 'isEnabled'), paths)
        noteChange()
      },
      create(_, given) {
        const draft = requireDraft(given)
        return change(draft.name, kept.create(draft))
      },
      save(_, name, given) {
        const draft = requireDraft(given)
        // A save may rename. Saving a with a draft named b answers with b, the name to ask for
        // from then on.
        return change(draft.name, kept.save(requireString(name, 'name'), draft))
      },
      async preview(_, source) {
        try {
          return previewOf(await readPackage(requireString(source, 'source')))
        } catch (error) {
          return refusalOf(error)
        }
      },
      importFrom(_, source, given, replaces) {
        const name = requireString(given, 'name')
        return change(
          name,
          kept.importFrom(requireString(source, 'source'), name, requireBoolean(replaces, 'replaces')),
        )
      },
      update(_, given, replacesChanges) {
        const name = requireString(given, 'name')
        return change(name, kept.update(name, requireBoolean(replacesChanges, 'replacesChanges')))
      },
      remove(_, given) {
        const name = requireString(given, 'name')
        return change(name, kept.remove(name))
      },
      async setInTerminals(_, given, isThere) {
        const [name, isWanted] = [requireString(given, 'name'), requireBoolean(isThere, 'isThere')]
        // The name alone does not tell whose skill it is, so those of plug-ins are looked through
        // first. Without a match it is treated as a kept one, and KeptSkills refuses with gone
        // where it has none by that name.
        const ofPlugin = (await own.list()).find((skill) => skill.name === name && skill.origin === 'plugin')
        return change(
          name,
          ofPlugin ? ofPlugins.setInTerminals(ofPlugin.folder, isWanted) : kept.setInTerminals(name, isWanted),
        )
      },
    },
  })
  const library: SkillLibrary = {
    list: async () => (await own.list()).filter(({ origin }) => origin === 'app'),
    read: async (name) => ((await kept.names()).includes(name) ? readFiles(kept.folderOf(name)) : undefined),
    // Goes through change like a request of the page, so a learned skill is announced too, and an
    // error thrown inside next is handed to refusalOf.
    replace: (name, next) => change(name, kept.replace(name, next)),
  }
  const dispose = async () => {
    stopServing()
    await hub.dispose()
  }
  const { noteEvent } = usage
  return {
    ...{ find: (workingDir) => own.offer(workingDir), library, readPublished: hub.read, noteEvent, dispose },
    notePluginsChanged: noteChange,
  }
}

/** Somebody has deleted it since the list was made. */
function explainGone(error: unknown): never {
  if (errorCode(error) === 'ENOENT') throwIpcError('NOT_FOUND', 'the skill is gone')
  throw error
}

function requireFolders(value: unknown): readonly string[] {
  // An empty list passes. With the limit of 100, a list of 101 folders is refused as a whole,
  // before a search begins.
  if (!Array.isArray(value) || value.length > MAX_FOLDERS) throwIpcError('INVALID_PARAMS', 'workingDirs is no list')
  return value.map((folder) => requireString(folder, 'workingDir'))
}

function requireDraft(value: unknown): SkillDraft {
  // Picks the three fields and drops any others. Whether the name has the right form is decided in
  // KeptSkills, so a malformed one is refused there, inside the work that change awaits.
  const { name, description, instructions } = requireObject(value, 'skill')
  return {
    name: requireString(name, 'name'),
    description: requireString(description, 'description'),
    instructions: requireString(instructions, 'instructions'),
  }
}
