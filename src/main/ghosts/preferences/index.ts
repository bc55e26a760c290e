/*
 * Keeps three settings files for one owner: which plug-ins are switched off in which project, how
 * their tasks run and in which sessions, and which were lately installed or used. What is read
 * passes through `readProjects`, `readTasks` or `readUsage`, which drop entries that don't fit.
 * Changes are worked out inside `updateAtomic` from the value it hands over, and return only the
 * fields that change. `forget` takes a key out of all three files.
 */
import path from 'node:path'
import { toStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { isGhostKey } from '@marnu/maker-shared/ghosts/identity'
import { type GhostTaskConfig, readGhostTaskConfig } from '@marnu/maker-shared/ghosts/taskConfig'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import { projectIdentityOf } from '@marnu/maker-shared/projectKeys'
import { recordOf } from '@marnu/maker-shared/records'
import { createOverrideSettingsFile } from '../../foundation/overrideSettings'
import type { Logger } from '../../foundation/types'

/**
 * Holds for the used and the unused ones separately.
 */
const MAX_RECENT = 50
const MAX_FILE_BYTES = 1024 * 1024

type Texts = Readonly<Record<string, string>>
type Keys = readonly string[]

export type GhostPreferences = ReturnType<typeof createGhostPreferences>

/** What the user has set for plug-ins, and which ones he uses. Small files in the owner's folder, by the plug-ins' keys. */
export function createGhostPreferences({ ownerDir, log }: { readonly ownerDir: string; readonly log: Logger }) {
  // The three files differ only in name, defaults and reader; the other options are the same for
  // all.
  const open = <T extends object>(name: string, defaults: T, normalize: (value: unknown) => T) =>
    createOverrideSettingsFile<T>({
      filePath: () => path.join(ownerDir, name),
      ...{ defaults, normalize, log, label: name, maxBytes: MAX_FILE_BYTES },
      ...{ preserveUnreadableFile: true, logLoadedValue: false, logReadErrorDetails: false },
    })
  const projects = open('ghost-workdir-prefs.json', { disabledByWorkdir: {} }, readProjects)
  const tasks = open('ghost-errand-prefs.json', { errand: {}, sessions: {} }, readTasks)
  const usage = open('ghost-usage.json', { recent: [], installed: [] }, readUsage)

  const disabledIn = (folder: string): Keys => projects.read().disabledByWorkdir[projectOf(folder)] ?? []

  return {
    /** Those that are switched off in the folder's project. */
    disabledIn,
    /** False: it was so already. */
    async setDisabledIn(folder: string, key: string, isDisabled: boolean): Promise<boolean> {
      const project = projectOf(folder)
      // Without a project there is no key to store under, and `readProjects` would drop such an
      // entry anyway.
      if (!project) throwIpcError('INVALID_PARAMS', 'workdir must be a non-empty path')
      let hasChanged = false
      await projects.updateAtomic(({ value }) => {
        const { [project]: before = [], ...others } = value.disabledByWorkdir
        // Decided on the value being updated, not on an earlier read. With `[a, b]` stored,
        // switching off `b` changes nothing, while switching off `c` gives `[a, b, c]`.
        hasChanged = before.includes(key) !== isDisabled
        if (!hasChanged) return {}
        const left = isDisabled ? [...before, key].sort() : without(before, key)
        // A project in which nothing is switched off any more loses its entry.
        return { disabledByWorkdir: left.length ? { ...others, [project]: left } : others }
      })
      return hasChanged
    },

    /** The latest first. */
    recent: (): Keys => usage.read().recent,
    /** Those that the user has installed and not used yet, the latest first. */
    unused: (): Keys => usage.read().installed,
    // A key that is already listed moves to the front instead of standing there twice: `b` on `[a,
    // b]` gives `[b, a]`. Beyond 50 the oldest falls out.
    noteInstalled: (key: string) =>
      usage.updateAtomic(({ value }) => ({ installed: [key, ...without(value.installed, key)].slice(0, MAX_RECENT) })),
    // The first use also ends the time as unused, in the same update. The result is the new list,
    // the latest first.
    async noteUsed(key: string): Promise<Keys> {
      const { recent } = await usage.updateAtomic(({ value }) => ({
        recent: [key, ...without(value.recent, key)].slice(0, MAX_RECENT),
        installed: without(value.installed, key),
      }))
      return recent
    },

    /** How its tasks run, as far as the user has chosen that. */
    taskConfigOf: (key: string): GhostTaskConfig => readGhostTaskConfig(tasks.read().errand[key]),
    /** Null, or nothing chosen, returns to the defaults. */
    async setTaskConfig(key: string, given: unknown): Promise<GhostTaskConfig> {
      const config = readGhostTaskConfig(given)
      // A given field that the reader has left out was not valid. One such field refuses the whole
      // change, so nothing is saved by halves.
      const lost = Object.keys(recordOf(given)).find((field) => !(field in config))
      if (lost !== undefined) throwIpcError('INVALID_PARAMS', `任务配置 ${lost} 无效，请重新选择`)
      const { agentKind } = config
      // Only the file gets the stored form of `agentKind`; the caller gets `config` as it was
      // read.
      const stored = { ...config, ...(agentKind && { agentKind: toStoredAgentKind(agentKind) }) }
      await tasks.updateAtomic(({ value }) => {
        const { [key]: _, ...others } = value.errand
        // The new choice replaces the old one whole: fields that aren't given again are gone. An
        // empty one removes the entry.
        return { errand: Object.keys(config).length ? { ...others, [key]: stored } : others }
      })
      return config
    },
    /** The session in which a plug-in's errands go on. It can have several, each with a name of its own. */
    errandSessionOf: (key: string, name?: string): string | undefined => tasks.read().sessions[errandOf(key, name)],
    async setErrandSession(key: string, sessionId: string | null, name?: string): Promise<void> {
      await tasks.updateAtomic(({ value }) => {
        // The old entry is taken out first, so null only has to leave it out.
        const { [errandOf(key, name)]: _, ...others } = value.sessions
        return { sessions: sessionId === null ? others : { ...others, [errandOf(key, name)]: sessionId } }
      })
    },

    /** The plug-in was removed. What can't be read is left as it is: it keeps nothing installed. */
    async forget(key: string): Promise<void> {
      // Forgetting `notes` takes `notes` and `notes#daily` but leaves `notes2`, thanks to the `#`
      // in the prefix.
      const isOthers = ([place]: readonly [string, unknown]) => place !== key && !place.startsWith(`${key}#`)
      const leave = <T>(map: Readonly<Record<string, T>>) => Object.fromEntries(Object.entries(map).filter(isOthers))
      if (projects.isReadable()) {
        await projects.updateAtomic(({ value: { disabledByWorkdir } }) => {
          const left = Object.entries(disabledByWorkdir).map(([project, keys]) => [project, without(keys, key)])
          // Passing through `readProjects` also drops the projects whose list has just become
          // empty.
          return readProjects({ disabledByWorkdir: Object.fromEntries(left) })
        })
      }
      if (tasks.isReadable()) {
        await tasks.updateAtomic(({ value }) => ({ errand: leave(value.errand), sessions: leave(value.sessions) }))
      }
      if (usage.isReadable()) {
        await usage.updateAtomic(({ value }) => ({
          recent: without(value.recent, key),
          installed: without(value.installed, key),
        }))
      }
    },
  }
}

/** A worktree of the app belongs to the project that it was made from. */
const projectOf = (folder: string): string => projectIdentityOf(projectFolderOf(folder))
/**
 * Errands without a name use the bare key, so they never share a session with a named one: `notes`
 * against `notes#daily`.
 */
const errandOf = (key: string, name?: string) => (name === undefined ? key : `${key}#${name}`)
const without = (keys: Keys, key: string): Keys => keys.filter((one) => one !== key)
/**
 * Anything but an array reads as empty. Of duplicates the first stays, which keeps the order of
 * the lists that run from the latest to the oldest.
 */
const readKeys = (value: unknown): Keys => (Array.isArray(value) ? [...new Set(value.filter(isGhostKey))] : [])

function readProjects(value: unknown): { readonly disabledByWorkdir: Readonly<Record<string, Keys>> } {
  const byProject = new Map<string, Keys>()
  for (const [folder, listed] of Object.entries(recordOf(recordOf(value).disabledByWorkdir))) {
    const [project, keys] = [projectOf(folder), readKeys(listed)]
    // Several stored folders can belong to one project, so their lists are joined: `[a]` and `[b,
    // a]` become `[a, b]`. Empty lists are not kept.
    if (project && keys.length) byProject.set(project, readKeys([...(byProject.get(project) ?? []), ...keys]))
  }
  return { disabledByWorkdir: Object.fromEntries(byProject) }
}

/**
 * A config without a single valid field is dropped, but one that stays is kept as it was stored;
 * `taskConfigOf` reads it again and takes only what is valid.
 */
function readTasks(value: unknown): { readonly errand: Readonly<Record<string, object>>; readonly sessions: Texts } {
  const { errand, sessions } = recordOf(value)
  // From 1 to 128 characters; a longer id is dropped, and the errand then has no session.
  const isSession = (id: unknown) => typeof id === 'string' && id.length > 0 && id.length <= 128
  return {
    errand: Object.fromEntries(
      Object.entries(recordOf(errand)).filter(([, config]) => Object.keys(readGhostTaskConfig(config)).length),
    ) as Readonly<Record<string, object>>,
    sessions: Object.fromEntries(Object.entries(recordOf(sessions)).filter(([, id]) => isSession(id))) as Texts,
  }
}

/**
 * The limit of 50 isn't applied here: a longer list in the file is cut when the next key is noted.
 */
function readUsage(value: unknown): { readonly recent: Keys; readonly installed: Keys } {
  const { recent, installed } = recordOf(value)
  return { recent: readKeys(recent), installed: readKeys(installed) }
}
