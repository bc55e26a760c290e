/*
 * Lets an agent scaffold, pack and install plug-ins in a folder of its session. Packing and
 * installing put a given picture in place before the draft is opened, because that step changes
 * the icon and perhaps the manifest. Failures in these three come back as results with a code and
 * a reason; only reading the guide can reject. An install goes to the installations as new or as
 * an update, by whether its key is found there, with consent tied to the agent's task.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { openWorkspaceRoot } from '@marnu/host-files/boundary'
import { writeFileInRoot } from '@marnu/host-files/rootFiles'
import { ghostKeyOf } from '@marnu/maker-shared/ghosts/identity'
import { errorCode } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { GhostInstallations } from '../installed'
import { validateGhostManifest } from '../manifest/validate'
import { reasonOf } from '../packages'
import type { ForgeInstallTask, ForgeResult, GhostForge } from '../types'
import { putIcon } from './icon'
import { openDraft, packGhostDirToFile } from './pack'
import { scaffoldFiles } from './scaffold'

interface Deps {
  /** The guide and what new plug-ins begin with. */
  readonly resourcesDir: string
  readonly installations: Pick<GhostInstallations, 'find' | 'install' | 'update'>
  /** Makes a small square PNG of a picture; undefined for what is none, or where no pictures can be changed. */
  readonly toIcon: (picture: Uint8Array) => Promise<Uint8Array | undefined>
  readonly log: Logger
}

const MAX_SAME_NAMES = 100

/** By which agents make plug-ins, in folders of their sessions. */
export function createGhostForge({ resourcesDir, installations, toIcon, log }: Deps): GhostForge {
  const takeIcon = async (folder: string, root: string, source: string | undefined) => {
    if (source !== undefined) await putIcon(folder, root, source, toIcon)
  }

  return {
    readGuide: () => fs.readFile(path.join(resourcesDir, 'guide.md'), 'utf8'),

    scaffold: (folder, root, request) =>
      told(async () => {
        const files = scaffoldFiles(request, await fs.readFile(path.join(resourcesDir, 'icon.png')))
        // The forge checks its own manifest while everything is still in memory, so a bad id or
        // name is refused before the disk is touched.
        const checked = validateGhostManifest(JSON.parse(String(files.get('ghost.json'))))
        if (!checked.ok) return refuse('INVALID_REQUEST', checked.reason)
        if (await holdsFiles(folder)) {
          return refuse('FOLDER_NOT_EMPTY', `There are files already in ${folder}. Choose a new folder.`)
        }
        await writeAll(folder, root, files)
        const next = 'Change the files, then call ghost_forge_install. ghost_forge_guide tells what a plug-in can do.'
        return { ok: true, dir: folder, files: [...files.keys()], next }
      }),

    pack: (folder, root, iconSource) =>
      told(async () => {
        await takeIcon(folder, root, iconSource)
        const { manifest } = await openDraft(folder)
        // Packages go beside the plug-in's folder, unless that is the root itself, whose parent
        // would lie outside it.
        const place = folder === root ? folder : path.dirname(folder)
        // Tries mine-0.1.0.marnu, then mine-0.1.0-2.marnu and so on up to -100, so earlier
        // packages are kept. Only a taken name leads to the next try; any other failure ends the
        // loop.
        for (let copy = 1; copy <= MAX_SAME_NAMES; copy++) {
          const more = copy === 1 ? '' : `-${copy}`
          const file = path.join(place, `${manifest.id}-${manifest.version}${more}.marnu`)
          const packed = await packGhostDirToFile(folder, file, root)
          if (!packed.ok && packed.isTaken) continue
          if (!packed.ok) return packed
          return { ok: true, marnuPath: file, id: manifest.id, version: manifest.version, bytes: packed.buf.length }
        }
        return refuse('ALREADY_EXISTS', 'This version was packed very often. Raise the version in ghost.json.')
      }),

    install: (folder, root, task, iconSource) =>
      told(async () => {
        await takeIcon(folder, root, iconSource)
        const found = await openDraft(folder)
        const { id: ghostId, version } = found.manifest
        const key = ghostKeyOf({ namespace: null, ghostId })
        const former = installations.find(key)
        // Without this the id would be found as a former version, and the agent's work would go in
        // as an update of a built-in plug-in.
        if (former?.builtin) return refuse('ALREADY_EXISTS', `"${ghostId}" comes with the app. Choose another id.`)
        const request = { origin: 'agent-forge', consent: consentOf(task) } as const
        // An update is bound to the revision found above. Only a new plug-in is asked to be
        // enabled; with an update nothing is said about it, so the hint below goes by the state
        // that comes back.
        const ghost = former
          ? await installations.update(key, found, { ...request, expectedRevision: former.revision })
          : await installations.install(found, { ...request, enable: true })
        log.info('an agent has installed a plug-in', { ghostId, version, isUpdate: Boolean(former) })
        const hint = ghost.enabled
          ? 'Its tools can be called now: ghost_list names them.'
          : 'The user has switched it off. Its tools can be called once it is on again.'
        return { ok: true, id: ghostId, version, enabled: ghost.enabled, hint }
      }),
  }
}

const refuse = (code: string, message: string): ForgeResult => ({ ok: false, errorCode: code, message })

/** What goes wrong is for the agent, which can put it right. */
const told = (work: () => Promise<ForgeResult>): Promise<ForgeResult> =>
  work().catch((error) => refuse(errorCode(error) ?? 'INTERNAL', reasonOf(error)))

/** The user is asked about each version: he can't know what the agent has written since the last one. */
const consentOf = ({ prompt, assertCurrent }: ForgeInstallTask) =>
  ({
    ...{ mode: 'prompt', asksAlways: true, initiator: 'agent', origin: 'agent-forge' },
    async prompt(request) {
      // The task may end before the question or while it is open, so it is checked on both sides.
      // After a no there is nothing left to protect, and the second check is skipped.
      await assertCurrent()
      const isAgreed = await prompt(request)
      if (isAgreed) await assertCurrent()
      return isAgreed
    },
  }) satisfies Parameters<GhostInstallations['install']>[1]['consent']

async function holdsFiles(folder: string): Promise<boolean> {
  const names = await fs.readdir(folder).catch((error) => {
    // A folder that doesn't exist yet counts as empty; other errors, such as a missing right to
    // read, are passed on.
    if (errorCode(error) === 'ENOENT') return []
    throw error
  })
  // Hidden names don't count: a folder with nothing but .git in it can still be used.
  return names.some((name) => !name.startsWith('.'))
}

/** All of them, or none. */
async function writeAll(
  folder: string,
  rootDir: string,
  files: ReadonlyMap<string, string | Uint8Array>,
): Promise<void> {
  const root = await openWorkspaceRoot(rootDir)
  const written: string[] = []
  try {
    for (const [name, data] of files) {
      const relativePath = path.join(path.relative(rootDir, folder), name)
      // A file that has appeared since the folder was found empty makes this fail instead of being
      // replaced. Names are noted only after their write, so the cleanup below can't delete a file
      // that stood in the way.
      await writeFileInRoot(root, { relativePath, data, overwrite: false, mode: 0o644 })
      written.push(path.join(folder, name))
    }
  } catch (error) {
    // Takes back the files of this run; folders made for them are left. The first error is then
    // thrown on, so the agent learns the cause.
    for (const file of written) await fs.rm(file, { force: true })
    throw error
  }
}
