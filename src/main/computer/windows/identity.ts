import path from 'node:path'
import { isReachable } from '@marnu/host-files/isReachable'
import type { ListedWindow, ProcessRecord, WindowIdentity } from './types'

const KINDS = [
  { words: ['electron', 'electron-forge'], kind: 'electron-dev', confidence: 0.75, label: 'electron' },
  { words: ['pnpm', 'npm', 'yarn', 'node', 'tsx', 'vite'], kind: 'node-dev', confidence: 0.65, label: 'node' },
  {
    words: ['chrome', 'chromium', 'safari', 'firefox', 'edge', 'msedge'],
    kind: 'browser',
    confidence: 0.7,
    label: 'browser',
  },
  {
    words: ['terminal', 'iterm', 'powershell', 'cmd.exe', 'windows terminal', 'wt.exe'],
    kind: 'terminal',
    confidence: 0.7,
    label: 'terminal',
  },
] as const

const PATTERNS = KINDS.map(({ words }) => {
  const escaped = words.map((word) => word.replaceAll('.', '\\.'))
  return new RegExp(`(?<!\\w)(?:${escaped.join('|')})(?!\\w)`)
})

const MAX_FOLDERS = 8

/** Answers of one listing. */
export type RootCache = Map<string, string | undefined>

/** The project that a file or folder belongs to. */
export async function findWorkspaceRootFromPath(asked: string, cache: RootCache): Promise<string | undefined> {
  const start = path.resolve(asked)
  if (cache.has(start)) return cache.get(start)
  const root = await search(path.extname(start) ? path.dirname(start) : start)
  cache.set(start, root)
  return root
}

async function search(start: string): Promise<string | undefined> {
  let outermost: string | undefined
  let folder = start
  for (let visited = 0; visited < MAX_FOLDERS; visited++) {
    const has = (name: string) => isReachable(path.join(folder, name))
    if ((await has('.git')) || (await has('pnpm-workspace.yaml'))) return folder
    if (!folder.split(path.sep).includes('node_modules') && (await has('package.json'))) outermost = folder
    const parent = path.dirname(folder)
    if (parent === folder) break
    folder = parent
  }
  return outermost
}

/** What kind of program a window is, and which project it shows. */
export async function inferWindowIdentity(
  { app_name, title }: ListedWindow,
  process: ProcessRecord | undefined,
  cache: RootCache,
): Promise<WindowIdentity> {
  const words = [app_name, title, process?.name, process?.command, process?.executable]
  const text = words.filter(Boolean).join(' ').toLowerCase()
  const known = KINDS[PATTERNS.findIndex((pattern) => pattern.test(text))]
  const root = process && (await findRootOf(process, cache))
  return {
    kind: known?.kind ?? 'unknown',
    ...(root && { workspace_root: root }),
    confidence: known?.confidence ?? 0,
    labels: [...(known ? [known.label] : []), ...(root ? ['workspace'] : [])],
  }
}

/** Its folder says most; a program of the system lies in no project. */
async function findRootOf({ cwd, executable, command = '' }: ProcessRecord, cache: RootCache) {
  const named = command.split(/[\s"'=]+/).filter((part) => path.isAbsolute(part))
  for (const place of [cwd, executable, ...named.slice(0, 5)]) {
    const root = place && place !== '/' && (await findWorkspaceRootFromPath(place, cache))
    if (root) return root
  }
  return undefined
}
