import type { IsolatedGit } from './isolatedGit'

export interface TreeChange {
  readonly file: string
  readonly oldMode: string
  readonly newMode: string
  readonly oldId: string
  readonly newId: string
  /** "A" for a file that only the second tree has, "D" for one that only the first has. */
  readonly letter: string
}

export const SUBMODULE_MODE = '160000'

/** In which files one tree differs from another; no first one stands for an empty one. */
export async function listTreeChanges(
  git: IsolatedGit,
  from: string | undefined,
  to: string,
): Promise<readonly TreeChange[]> {
  const base = from ?? (await git.run(['mktree'], { input: '' })).trim()
  const items = (await git.run(['diff-tree', '-r', '--raw', '-z', '--no-renames', base, to])).split('\0')
  const changes: TreeChange[] = []
  for (let at = 0; at + 1 < items.length; at += 2) {
    const [oldMode = '', newMode = '', oldId = '', newId = '', letter = ''] = (items[at] ?? '').slice(1).split(' ')
    changes.push({ file: items[at + 1] ?? '', oldMode, newMode, oldId, newId, letter })
  }
  return changes
}
