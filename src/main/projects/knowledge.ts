import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { createLogger } from '../foundation/logger'
import type { Logger } from '../foundation/types'

/** Where a project lists what is known about it, for agents to read on demand. */
const TOC_PATH = '.marnu/knowledge/TOC.md'
const MAX_TOC_BYTES = 4 * 1024 * 1024
const CACHE_TTL_MS = 30_000
const MAX_CACHED = 100

type ProjectContext =
  | { readonly injected: true; readonly content: string }
  | { readonly injected: false; readonly reason: 'no-working-dir' | 'no-toc-file' | 'empty-toc-file' }

/** Points agents to what a project's folder says about it. They are told where it is, not what stands there. */
export function createProjectKnowledge(now = Date.now, log: Logger = createLogger('project-context')) {
  const cache = new BoundedMap<string, { readonly result: Promise<ProjectContext>; readonly at: number }>(MAX_CACHED)
  return {
    tryInjectProjectContext(workingDir: string): Promise<ProjectContext> {
      if (!workingDir) return Promise.resolve({ injected: false, reason: 'no-working-dir' })
      const known = cache.get(workingDir)
      if (known && now() - known.at < CACHE_TTL_MS) return known.result
      const result = readToc(workingDir)
      cache.set(workingDir, { result, at: now() })
      void result.then(({ injected }) => injected && log.debug('project-context inject pointer to TOC.md'))
      return result
    },
  }
}

async function readToc(workingDir: string): Promise<ProjectContext> {
  // A repository can have a link there to a device, which never ends.
  const text = await readBoundedFileFollowLinks(path.join(workingDir, TOC_PATH), MAX_TOC_BYTES).catch(() => null)
  if (text === null) return { injected: false, reason: 'no-toc-file' }
  if (!text.toString('utf8').trim()) return { injected: false, reason: 'empty-toc-file' }
  const content = [
    '<project-context-toc>',
    `Project Knowledge is available at ${TOC_PATH}.`,
    'When project or module knowledge is relevant, read that file and follow its links on demand.',
    '</project-context-toc>',
  ]
  return { injected: true, content: content.join('\n') }
}
