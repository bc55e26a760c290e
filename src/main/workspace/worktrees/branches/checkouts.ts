/*
 * Asks git which branches are checked out in which folders, and measures how far those checkouts
 * have drifted from the one in a given folder. findCheckouts turns git's list into places;
 * compareCheckouts builds on these and adds counts of commits and of uncommitted entries.
 */
import path from 'node:path'
import type { BranchCheckout } from '@marnu/maker-shared/channels'
import { gitExec } from '../../git'
import { physicalWorktreeKey } from '../resourceLocks'
import { PLAIN_LOOK, WITHOUT_LOCKS } from '../unsavedWork'
import { exists } from '../worktreeFiles'

type Place = Pick<BranchCheckout, 'branch' | 'path' | 'head'>

const BRANCH = 'branch refs/heads/'

/** The folders of the repository in which a branch is checked out. */
export async function findCheckouts(folder: string): Promise<readonly Place[]> {
  const list = async (...options: string[]) =>
    (await gitExec(['worktree', 'list', '--porcelain', ...options], folder)).stdout
  // A folder's name can hold a line break. Git before 2.36 tells them only in lines.
  const output = await list('-z').catch(async () => (await list()).replaceAll('\n', '\0'))
  const listed = output.split('\0\0').flatMap((entry): Place[] => {
    const lines = entry.split('\0')
    const lineAfter = (start: string) => lines.find((line) => line.startsWith(start))?.slice(start.length)
    const [place, head, branch] = [lineAfter('worktree '), lineAfter('HEAD '), lineAfter(BRANCH)]
    // A detached or bare checkout has no branch line and drops out here.
    return place && head && branch ? [{ path: path.resolve(place), head, branch }] : []
  })
  // Git goes on listing a worktree whose folder was deleted by hand until it is pruned.
  const areThere = await Promise.all(listed.map((place) => exists(place.path)))
  return listed.filter((_, index) => areThere[index])
}

/** That of the folder first, then the others with what sets them apart from it. */
export async function compareCheckouts(folder: string): Promise<readonly BranchCheckout[]> {
  const [places, ownKey] = await Promise.all([findCheckouts(folder), physicalWorktreeKey(folder)])
  const keys = await Promise.all(places.map((place) => physicalWorktreeKey(place.path)))
  // With a detached HEAD the folder is not among the places: indexOf gives -1, own is undefined
  // and the answer is empty.
  const own = places[keys.indexOf(ownKey)]
  if (!own) return []
  const compared = places.map(async (place) => {
    // Git counts the left side first: "2, tab, 3" means own has 2 commits the other lacks, so the
    // other is 2 behind and 3 ahead.
    const [behind = 0, ahead = 0] = await countCommits(folder, own.head, place.head)
    return { ...place, ahead, behind, uncommitted: await countUncommitted(place.path) }
  })
  const all = await Promise.all(compared)
  return all.sort((a, b) => Number(b.path === own.path) - Number(a.path === own.path))
}

async function countCommits(folder: string, own: string, other: string): Promise<readonly number[]> {
  const range = ['rev-list', '--left-right', '--count', `${own}...${other}`, '--']
  return (await gitExec(range, folder)).stdout.trim().split('\t').map(Number)
}

async function countUncommitted(worktree: string): Promise<number> {
  const status = [...PLAIN_LOOK, 'status', '--porcelain', '-z', '--no-renames']
  // Entries end in a NUL, so two of them split into three parts and none into one. Without
  // --no-renames a rename would add a second name and count twice.
  return (await gitExec(status, worktree, WITHOUT_LOCKS)).stdout.split('\0').length - 1
}
