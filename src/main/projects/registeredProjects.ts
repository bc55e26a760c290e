/*
 * Lets agents list, add and name the folders that the user works in. The rows of recent_workdirs
 * say which folders there are; the sidebar settings add which are hidden and the aliases add their
 * names, matched by project identity instead of the text of the path. Adding a folder checks it,
 * writes its row, registers it in the sidebar and then tells the windows.
 */
import path from 'node:path'
import { isFolder } from '@marnu/host-files/places'
import { sidebarOrderChannels } from '@marnu/maker-shared/channels'
import { normalizeProjectKey, projectIdentityOf, projectKeyComparisonKey } from '@marnu/maker-shared/projectKeys'
import type { CaptureOwner, OwnerWork } from '../foundation/ownerWork'
import { listProjectAliases, setProjectAlias } from './aliases'
import {
  type CheckedDirectory,
  type Refusal,
  refuse,
  validateExistingLocalProjectDirectory,
  validateLocalProjectDirectory,
} from './directories'
import type { createSidebarSettings } from './sidebarSettings'

export interface RegisteredProjectsOptions {
  readonly captureOwner: CaptureOwner
  readonly settings: Pick<ReturnType<typeof createSidebarSettings>, 'read' | 'register'>
  readonly dialogueRoot: string
}

interface ProjectPage {
  readonly includeHidden: boolean
  readonly offset: number
  readonly limit: number
}

/** The folders that the user works in, as agents may list, add and name them. */
export function createRegisteredProjects({ captureOwner, settings, dialogueRoot }: RegisteredProjectsOptions) {
  return {
    async listProjects({ includeHidden, offset, limit }: ProjectPage) {
      // The owner is captured once, before the first await, so one call keeps to one database.
      const owner = captureOwner()
      const [directories, aliases] = await Promise.all([readDirectories(owner), listProjectAliases(owner)])
      // The hidden keys and the aliases are both turned into comparison keys here, because the
      // lookups below use the identity of the folder and not its spelling.
      const hidden = new Set(settings.read().hiddenProjectKeys.map(projectKeyComparisonKey))
      const aliasOf = new Map(aliases.map(({ projectKey, alias }) => [projectKeyComparisonKey(projectKey), alias]))
      const all = directories
        .map(({ path: workingDir, lastUsedAt }) => {
          const identity = projectIdentityOf(workingDir)
          // The base name of a root such as / is empty, so the whole path stands in for it.
          const directoryName = path.basename(workingDir) || workingDir
          return { workingDir, directoryName, alias: aliasOf.get(identity), hidden: hidden.has(identity), lastUsedAt }
        })
        .filter((project) => includeHidden || !project.hidden)
      // Hidden projects are gone before the page is cut, so offset and total count the same list.
      // Only the folders of the page are looked up on the disk.
      const page = all.slice(offset, offset + limit)
      const projects = await Promise.all(
        page.map(async (project) => ({ ...project, exists: await isFolder(project.workingDir) })),
      )
      // With 5 projects, offset 2 and limit 2 the next offset is 4; from there 4 + 2 passes the
      // end and it is undefined.
      return { projects, total: all.length, nextOffset: offset + limit < all.length ? offset + limit : undefined }
    },

    async createProject(directory: string): Promise<CheckedDirectory> {
      const owner = captureOwner()
      const given = validateLocalProjectDirectory(directory)
      if (!given.ok) return given
      const { workingDir } = given
      const existing = await validateExistingLocalProjectDirectory(workingDir, dialogueRoot)
      if (!existing.ok) return existing
      // A folder that is known already just gets a new time, which moves it to the top of the
      // list.
      await owner.db.exec(
        `INSERT INTO recent_workdirs (path, last_used_at) VALUES (?, ?)
         ON CONFLICT (path) DO UPDATE SET last_used_at = excluded.last_used_at`,
        [workingDir, Date.now()],
      )
      const key = normalizeProjectKey(workingDir)
      if (key) await settings.register(key)
      owner.push(sidebarOrderChannels.localDb.recentWorkdirs.onChanged, { path: workingDir })
      return given
    },

    async renameProject(
      directory: string,
      name: string,
    ): Promise<{ readonly ok: true; readonly workingDir: string; readonly alias: string | null } | Refusal> {
      const owner = captureOwner()
      const given = validateLocalProjectDirectory(directory)
      if (!given.ok) return given
      // Another spelling of the path finds the project too. If several rows share the identity,
      // the one used last is taken, as the rows come in that order.
      const known = (await readDirectories(owner)).find(
        (one) => projectIdentityOf(one.path) === projectIdentityOf(given.workingDir),
      )
      const key = known && normalizeProjectKey(known.path)
      if (!key) {
        const hint = 'Use list_projects to find it or create_project to add it.'
        return refuse('NOT_FOUND', `Project is not registered. ${hint}`)
      }
      const stored = await setProjectAlias(owner, key, name)
      return { ok: true, workingDir: known.path, alias: stored?.alias ?? null }
    },
  }
}

export type RegisteredProjects = ReturnType<typeof createRegisteredProjects>

/**
 * Ordering by path as well keeps the pages steady when folders share a time.
 */
const readDirectories = ({ db }: OwnerWork) =>
  db.query<{ path: string; lastUsedAt: number }>(
    'SELECT path, last_used_at AS lastUsedAt FROM recent_workdirs ORDER BY last_used_at DESC, path',
  )
