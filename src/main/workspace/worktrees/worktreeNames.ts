import path from 'node:path'
import { GitExecError, gitExec } from '../git'
import type { ManagedWorktree } from './types'

/** Every branch that the app makes lies here. */
const NAMESPACE = 'marnu'

export const managedBranch = (name: string) => `${NAMESPACE}/${name}`

/** Another branch holds the name under which those of the app would stand. */
export class NamespaceTakenError extends Error {
  constructor(branch: string) {
    super(`无法创建 Marnu Worktree：分支 "${branch}" 占用了 "marnu/*" 命名空间。请先重命名或删除该分支。`)
  }
}

/** Names of worktrees that can't be given in this repository, in small letters: some file systems know no others. */
export async function getTakenNames(baseRepo: string, worktrees: readonly ManagedWorktree[]): Promise<Set<string>> {
  const registered = worktrees.filter((worktree) => path.resolve(worktree.baseRepo) === path.resolve(baseRepo))
  const taken = new Set(registered.map(({ name }) => name.toLowerCase()))
  for (const ref of await listBranchRefs(baseRepo)) {
    if (ref === `refs/heads/${NAMESPACE}`) throw new NamespaceTakenError(NAMESPACE)
    const [, name] = /^refs\/(?:heads|remotes\/origin)\/marnu\/([^/]+)/.exec(ref) ?? []
    if (name) taken.add(name.toLowerCase())
  }
  return taken
}

async function listBranchRefs(baseRepo: string): Promise<readonly string[]> {
  try {
    return (await gitExec(['branch', '--all', '--format=%(refname)'], baseRepo)).stdout.split('\n')
  } catch (error) {
    if (error instanceof GitExecError) return []
    throw error
  }
}

/** Makes a name for a folder and a branch of what somebody typed; empty when nothing of it can stay. */
export function toWorktreeName(typed: string): string {
  const name = typed
    .normalize('NFC')
    .replace(/[^\p{L}\p{M}\p{N}._-]+/gu, '-')
    .replace(/\.{2,}|\.lock$/g, '-')
    .replace(/^[-.]+/, '')
  return [...name]
    .slice(0, 48)
    .join('')
    .replace(/[-.]+$/, '')
}

/** The name, or the first one like it that is free. */
export function freeName(wanted: string, taken: ReadonlySet<string>): string {
  let name = wanted
  for (let number = 2; taken.has(name.toLowerCase()); number++) name = `${wanted}-${number}`
  return name
}

export function suggestName(taken: ReadonlySet<string>, random: () => number = Math.random): string {
  const pick = (words: readonly string[]) => words[Math.floor(random() * words.length)] ?? ''
  return freeName(`${pick(QUALITIES)}-${pick(THINGS)}`, taken)
}

const QUALITIES =
  'amber bold brisk bright calm clear crisp early gentle golden keen light lively lucky mild neat quick quiet silver swift tidy warm'.split(
    ' ',
  )
const THINGS =
  'birch brook cedar cloud comet dune fern field finch harbor heron island lake maple meadow otter pebble pine ridge river sparrow willow'.split(
    ' ',
  )
