import { mkdir } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { realPath } from '@marnu/host-files/places'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { type JsonRecord, recordOf } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { AgentDeps } from '../types'
import { AppServerHost } from './appServer/appServerHost'
import { startAppServer } from './appServer/process'
import { codexEnvironment } from './environment'
import { type FolderAccess, trustSettings } from './folder'
import { isHook, readFolderPrograms } from './folderPrograms'
import { type CodexHomes, userCodexHome } from './homes'

export interface FolderHooksOptions extends Pick<AgentDeps, 'environment' | 'registerProcess'> {
  readonly binary: () => Promise<string>
  readonly homes: Pick<CodexHomes, 'forModels'>
  readonly log: Logger
}

/** By the name that Codex gives a hook: the mark of the hook as the user has allowed it. */
export type FindFolderHooks = (workingDir: string, folder: FolderAccess) => Promise<JsonRecord>

interface ListedHooks {
  readonly data: readonly {
    readonly hooks: readonly {
      readonly key: string
      readonly currentHash: string
      readonly source: string
      readonly sourcePath: string
    }[]
  }[]
}

const LIST_LIMIT_MS = 10_000
const MAX_FOLDERS = 50

/**
 * Codex runs a hook only when it is told the mark of what somebody has looked at. Whoever allows a folder has seen its hooks
 * as they were then: what has changed since gets no mark. Only a process that trusts the folder as a whole lists them.
 */
export function createFolderHooks({ homes, log, ...options }: FolderHooksOptions): FindFolderHooks {
  const known = new BoundedMap<string, Promise<JsonRecord>>(MAX_FOLDERS)

  async function list(workingDir: string, { roots, programs }: FolderAccess): Promise<JsonRecord> {
    const [file, environment] = await Promise.all([options.binary(), options.environment()])
    await mkdir(homes.forModels, { recursive: true, mode: 0o700 })
    const trusted = Object.keys(trustSettings(roots, true)).map(
      (root) => `${JSON.stringify(root)}={trust_level="trusted"}`,
    )
    const host = new AppServerHost({
      startTransport: async () =>
        startAppServer({
          file,
          args: ['-c', `projects={${trusted.join(',')}}`],
          env: codexEnvironment(environment, homes.forModels),
          cwd: os.homedir(),
          hostKey: 'hooks',
          registerProcess: options.registerProcess,
        }),
      log,
      onEnd: () => {},
    })
    try {
      const { data } = await host.request<ListedHooks>(
        'hooks/list',
        { cwds: [workingDir] },
        { timeoutMs: LIST_LIMIT_MS },
      )
      const [root = workingDir, folder = workingDir] = roots
      const present = readFolderPrograms(folder, root, userCodexHome(environment))
      const seen = programs.filter(isHook)
      if (!isDeepStrictEqual(present.filter(isHook), seen)) throw new Error('they have changed since the user saw them')
      const files = new Set(seen.map(({ source }) => realPath(path.resolve(folder, source))))
      const hooks = data
        .flatMap((entry) => entry.hooks)
        .filter(({ source, sourcePath }) => source === 'project' && files.has(realPath(sourcePath)))
      return Object.fromEntries(hooks.map(({ key, currentHash }) => [key, { trusted_hash: currentHash }]))
    } finally {
      void host.retire('the hooks are listed')
    }
  }

  return async (workingDir, folder) => {
    const hooks = folder.isTrusted ? folder.programs.filter(isHook) : []
    if (!hooks.length) return {}
    const key = JSON.stringify([workingDir, hooks])
    const listing = known.get(key) ?? list(workingDir, folder)
    known.set(key, listing)
    return listing.catch((error) => {
      known.delete(key)
      log.warn('the hooks of the folder do not run', { workingDir, error: errorText(error) })
      return {}
    })
  }
}

/** The user's hooks with these marks. What they have switched off in a terminal stays so. */
export function withMarks(hooks: unknown, marks: JsonRecord): JsonRecord {
  const own = recordOf(hooks)
  const state = recordOf(own.state)
  const marked = Object.entries(marks).map(([key, mark]) => [key, { ...recordOf(state[key]), ...recordOf(mark) }])
  return { ...own, state: { ...state, ...Object.fromEntries(marked) } }
}
