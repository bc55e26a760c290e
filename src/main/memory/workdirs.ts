/*
 * Maps a working folder to the key of its memory. Remote folders, empty paths and dialogue folders
 * are answered at once; for the rest git is asked, and a folder in a linked worktree is moved to
 * the same place in the main one. Answers are cached for a limited time, and a failing git leaves
 * the folder as its own key.
 */
import path from 'node:path'
import { findRepository, isWithin, realPath } from '@marnu/host-files/places'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { projectIdentityOf } from '@marnu/maker-shared/projectKeys'
import { steadyNow } from '../foundation/clock'
import { CACHE_TTL_MS } from './limits'
import { buildMemoryScopeKey } from './scopeKeys'

/** Answers what git prints. */
export type ExecGit = (args: readonly string[], folder: string) => Promise<string>

const MAX_SUPERPROJECTS = 16
const MAX_CACHED = 200
/**
 * Git prints one line for each, and askForCheckout reads them by position. The last prints nothing
 * outside a submodule, so it must stay last.
 */
const ASKED = ['--show-toplevel', '--git-dir', '--git-common-dir', '--show-superproject-working-tree']

/** Finds the memory of a folder: all worktrees of a repository share one, and so do all sessions without a project. */
export function createScopeKeyFinder(execGit: ExecGit, dialogueRoot: string) {
  const known = new BoundedMap<string, { readonly key: Promise<string>; readonly at: number }>(MAX_CACHED)
  return async function resolveMemoryScopeKey(workdir: string, remoteHostId?: string | null): Promise<string> {
    // Comes first because the path belongs to another computer, where local links and repositories
    // say nothing about it.
    if (remoteHostId) return buildMemoryScopeKey(remoteHostId, workdir)
    if (!workdir) return workdir
    if (isWithin(dialogueRoot, workdir)) return dialogueRoot
    const name = projectIdentityOf(workdir)
    const cached = known.get(name)
    if (cached && steadyNow() - cached.at < CACHE_TTL_MS) return cached.key
    const folder = realPath(workdir)
    const key = findRepository(folder)
      ? canonicalizeLocalWorkdir(folder, execGit).catch(() => folder)
      : Promise.resolve(folder)
    // The promise is cached, not its result, so calls that come while git is still running share
    // one question.
    known.set(name, { key, at: steadyNow() })
    return key
  }
}

interface Checkout {
  readonly topLevel?: string | undefined
  readonly gitDir?: string | undefined
  readonly commonDir?: string | undefined
  readonly superproject?: string | undefined
}

async function askForCheckout(folder: string, execGit: ExecGit): Promise<Checkout> {
  const lines = (await execGit(['rev-parse', ...ASKED], folder)).split(/\r?\n/)
  // Git may print one path relative and another absolute. Resolving them against the folder makes
  // them comparable; an empty line becomes undefined.
  const [topLevel, gitDir, commonDir, superproject] = lines.map((line) =>
    line ? path.resolve(folder, line) : undefined,
  )
  return { topLevel, gitDir, commonDir, superproject }
}

/** The same place in the main worktree of its repository. */
async function canonicalizeLocalWorkdir(workdir: string, execGit: ExecGit): Promise<string> {
  const folder = path.normalize(workdir)
  const { topLevel, gitDir, commonDir, superproject } = await askForCheckout(folder, execGit)
  if (!topLevel || !gitDir || !commonDir) return folder
  const isLinked = gitDir !== commonDir
  if (!isLinked && !superproject) return folder
  // Without a folder named .git, as with a bare repository, no main worktree can be derived from
  // the path.
  if (isLinked && path.basename(commonDir) !== '.git') return folder
  const base = superproject ? await walkOutermostSuperproject(superproject, execGit) : topLevel
  const main = await findMainWorktree(base, execGit)
  // For linked/part/lib the base is linked and the main worktree shop, which gives shop/part/lib.
  // In the main worktree itself both are the same and the folder stays.
  return main && main !== base && isWithin(base, folder) ? path.join(main, path.relative(base, folder)) : folder
}

async function findMainWorktree(base: string, execGit: ExecGit): Promise<string | undefined> {
  const { commonDir } = await askForCheckout(base, execGit)
  return commonDir && path.basename(commonDir) === '.git' ? path.dirname(commonDir) : undefined
}

export async function walkOutermostSuperproject(start: string, execGit: ExecGit): Promise<string> {
  const seen = new Set<string>()
  let at = start
  // Ends at a repository seen before or after 16 steps, so repositories that name each other
  // cannot keep it going.
  for (let step = 0; step < MAX_SUPERPROJECTS && !seen.has(projectIdentityOf(at)); step++) {
    seen.add(projectIdentityOf(at))
    const { superproject } = await askForCheckout(at, execGit).catch((): Checkout => ({}))
    if (!superproject || superproject === at) return at
    at = superproject
  }
  return at
}
