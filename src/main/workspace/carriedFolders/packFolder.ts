import { randomBytes, randomUUID } from 'node:crypto'
import { readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isReachable } from '@marnu/host-files/isReachable'
import * as z from 'zod'
import { gitExec } from '../git'
import type { RunArchiveOperation } from '../worktrees/archive'
import { forgetSnapshot, snapshotRef, takeSnapshot } from '../worktrees/worktreeSnapshot'
import { chooseFiles, type FolderToCarry } from './folderToCarry'

export const FILES = 'files'
export const COMMITS = 'commits'

const LARGE = { timeoutMs: 60 * 60_000 }
const TRIES = 5
const AGAIN_MS = 500
const commit = z.string().regex(/^[\da-f]{40,64}$/)
const bytes = z.string().max(100)

/** What is needed to make the folder anew of its two files. Another computer may have written every word of it. */
export const carriedFolder = z.object({
  name: z.string().max(200),
  subfolder: z.string().max(4096),
  files: z.object({ key: bytes, iv: bytes, tag: bytes }),
  git: z
    .object({
      head: commit.nullable(),
      headRef: z.string().max(1024).nullable(),
      stagedTree: commit,
      filesTree: commit,
      /** Under which name the commits stand in their file. */
      ref: z.string().regex(/^refs\/marnu\/[\w/-]{1,200}$/),
      /** Where the history is cut off. */
      shallow: z.array(commit).max(100_000),
      origin: z.string().max(2048).nullable(),
    })
    .nullable(),
})
export type CarriedFolder = z.infer<typeof carriedFolder>

/** Writes all of the folder into the files `FILES` and `COMMITS` below `target`. The folder stays as it is. */
export async function packFolder(
  folder: FolderToCarry,
  options: {
    readonly target: string
    /** A commit that the other computer has. */
    readonly known: string | null
    readonly withPrivateFiles: boolean
    readonly signal: AbortSignal
    readonly run: RunArchiveOperation
  },
): Promise<CarriedFolder> {
  const { target, known, signal, run } = options
  const { root, subfolder, name } = folder
  for (let tries = 1; ; tries++) {
    try {
      const git = folder.commits && (await packCommits(root, path.join(target, COMMITS), known, signal))
      signal.throwIfAborted()
      const { leftOut, privateFiles, inGit } = await chooseFiles(folder, run)
      const [key, iv] = [randomBytes(32), randomBytes(12)]
      const file = path.join(target, FILES)
      const without = options.withPrivateFiles ? leftOut : [...leftOut, ...privateFiles]
      const request = { operation: 'create', root, file, leftOut: without, inGit, key, iv } as const
      const { tag } = await run(request, signal)
      const [keyText = '', ivText = '', tagText = ''] = [key, iv, tag].map((one) => Buffer.from(one).toString('base64'))
      return { name, subfolder, git, files: { key: keyText, iv: ivText, tag: tagText } }
    } catch (error) {
      signal.throwIfAborted()
      // Somebody has written there meanwhile.
      if (tries === TRIES || !/changed during archive|ENOENT/.test(String(error))) throw error
      for (const file of [FILES, COMMITS]) await rm(path.join(target, file), { force: true })
      await wait(AGAIN_MS * tries, undefined, { signal })
    }
  }
}

async function packCommits(root: string, file: string, known: string | null, signal: AbortSignal) {
  const place = { path: root, baseRepo: root, name: path.basename(root), generation: `move-${randomUUID()}` }
  const { head, headRef, stagedTree, filesTree } = await takeSnapshot(place, undefined, { isForGood: false })
  const ref = snapshotRef(place)
  try {
    await gitExec(['bundle', 'create', '--quiet', file, ref, ...(known ? [`^${known}`] : [])], root, {
      ...LARGE,
      signal,
    })
    return {
      head,
      headRef,
      stagedTree,
      filesTree,
      ref,
      shallow: await readShallow(root),
      origin: await readOrigin(root),
    }
  } finally {
    await forgetSnapshot(place)
  }
}

async function readShallow(root: string): Promise<string[]> {
  const file = (await gitExec(['rev-parse', '--path-format=absolute', '--git-path', 'shallow'], root)).stdout.trim()
  return (await isReachable(file)) ? (await readFile(file, 'utf8')).split('\n').filter(Boolean) : []
}

/** Without a name or password that stands in it. */
async function readOrigin(root: string): Promise<string | null> {
  const { stdout } = await gitExec(['config', '--get', 'remote.origin.url'], root).catch(() => ({ stdout: '' }))
  return safeOrigin(stdout.trim().replace(/^(https?:\/\/)[^/@]*@/, '$1'))
}

/** An address on a server, and no command or place on this computer. */
export const safeOrigin = (url: string | null): string | null =>
  url && /^(?:(?:https?|ssh|git):\/\/|[\w.]+@)[\w.[][^\s]*$/.test(url) ? url : null
