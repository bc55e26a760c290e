/*
 * Writes a buffer, a stream or a copy of another file to one name in a folder below a root, either
 * by a helper subprocess or with the file functions of this process. Names are checked first; then
 * `orItself` picks the way and turns to this process when the helper is unavailable. The helper
 * answers with the device and inode of what it wrote, which `byHelper` compares with what the path
 * leads to. In this process `writeHere` hands over to `writeTarget`, which ends in the same
 * comparison.
 */
import { constants } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import path from 'node:path'
import type { Readable } from 'node:stream'
import { openWorkspaceRoot, resolveMutationTarget, validateRelativePath, type WorkspaceRoot } from './boundary'
import { FsSafeError } from './fsSafeError'
import { type FileIdentity, isSameFile } from './heldFolder'
import { createPinnedHelper } from './pinnedHelper'
import { assertSize, verifyWrittenFile, writeTarget } from './rootFiles'

/**
 * Bytes copied at a time, so that a large source never sits in memory as a whole.
 */
const PIECE = 1024 * 1024

export interface PinnedTarget {
  readonly rootPath: string
  /** With "/", relative to the root. */
  readonly relativeParentPath: string
  readonly basename: string
  readonly maxBytes?: number
  readonly mkdir?: boolean
  readonly mode?: number
  readonly overwrite?: boolean
  /** Where the caller knows which folder the root is. */
  readonly rootIdentity?: FileIdentity
}

export type PinnedInput =
  | { readonly kind: 'buffer'; readonly data: string | Uint8Array; readonly encoding?: BufferEncoding }
  | { readonly kind: 'stream'; readonly stream: Readable }

/** "auto": Linux writes below folders that this process holds open itself, others by the helper. */
export type HelperMode = 'auto' | 'on' | 'off'

/**
 * Writes below a root in a way that nothing on the path can be changed in between. Where the helper can't run, the
 * process does it itself and looks at the folders before and after.
 */
export function createPinnedWrites(mode: HelperMode = 'auto', helper = createPinnedHelper()) {
  // With `auto` the helper is asked on macOS only; every other platform, Windows too, writes in
  // this process.
  const usesHelper = mode === 'on' || (mode === 'auto' && process.platform === 'darwin')

  async function byHelper(
    operation: 'write' | 'copy',
    target: PinnedTarget,
    source: Readonly<Record<string, unknown>>,
  ) {
    // -1 stands for no limit in the request, since JSON can't express infinity.
    const { rootPath, rootIdentity, relativeParentPath, basename, maxBytes = -1, mkdir = true } = target
    const { dev: rootDev, ino: rootIno } = namesOf(rootIdentity)
    const root = await openWorkspaceRoot(rootPath)
    const payload = {
      ...{ basename, relativeParentPath, maxBytes, mkdir, mode: target.mode ?? 0o600 },
      ...{ overwrite: target.overwrite ?? true, rootDev, rootIno, ...source },
    }
    const written = (await helper.call({ operation, rootPath: root.rootReal, payload })) as Record<
      'dev' | 'ino',
      string
    >
    const expectedIdentity = { dev: BigInt(written.dev), ino: BigInt(written.ino) }
    const targetPath = path.join(root.rootReal, relativeParentPath, basename)
    // The helper's answer isn't enough by itself: the path as this process sees it must lead to
    // the same inode, or the call fails although the bytes were written.
    await verifyWrittenFile({ root, targetPath, expectedIdentity })
  }

  const orItself = async (viaHelper: () => Promise<void>, itself: () => Promise<void>) => {
    if (!usesHelper) return itself()
    // Only a helper that couldn't run leads to a second attempt. A refusal such as
    // `already-exists` or `path-mismatch` is a result and has to reach the caller.
    await viaHelper().catch((error) => {
      if (!(error instanceof FsSafeError) || error.code !== 'helper-unavailable') throw error
      return itself()
    })
  }

  return {
    async writeViaPinnedHelper({ input, ...target }: PinnedTarget & { readonly input: PinnedInput }): Promise<void> {
      // Comes before the input is touched, so a bad name uses up no stream.
      checkNames(target)
      // Gathered first: a stream can't be read twice.
      const bytes = await bytesOf(input, target.maxBytes)
      await orItself(
        () => byHelper('write', target, { base64: bytes.toString('base64') }),
        () => writeHere(target, (file) => file.writeFile(bytes)),
      )
    },
    async copyViaPinnedHelper({
      sourcePath,
      sourceIdentity,
      ...target
    }: PinnedTarget & { readonly sourcePath: string; readonly sourceIdentity: FileIdentity }): Promise<void> {
      checkNames(target)
      const { dev: sourceDev, ino: sourceIno } = namesOf(sourceIdentity)
      await orItself(
        () => byHelper('copy', target, { sourcePath, sourceDev, sourceIno }),
        () => writeHere(target, (file) => copyInto(file, sourcePath, sourceIdentity, target.maxBytes)),
      )
    },
  }
}

/**
 * Folder and name are checked apart: `a/b` is fine as a folder but not as a name, where it would
 * shift the target one level down. On Windows the comparison with `path.basename` also refuses
 * `a\b`, which the pattern lets through.
 */
function checkNames({ basename, relativeParentPath }: PinnedTarget): void {
  validateRelativePath(relativeParentPath)
  if (
    !basename ||
    basename === '.' ||
    basename === '..' ||
    /[/\0]/.test(basename) ||
    path.basename(basename) !== basename
  ) {
    throw new FsSafeError('invalid-path', 'invalid file name')
  }
}

/**
 * JSON can't carry a bigint, and a plain number loses digits above 2^53, so identities travel as
 * decimal strings.
 */
const namesOf = (identity: FileIdentity | undefined) => ({
  dev: identity?.dev.toString(),
  ino: identity?.ino.toString(),
})

async function writeHere(target: PinnedTarget, write: (file: FileHandle) => Promise<unknown>): Promise<void> {
  const { rootPath, rootIdentity, relativeParentPath, basename } = target
  const root = await openWorkspaceRoot(rootPath)
  // Compared before `writeTarget` makes folders, so a wrong root stays as it is.
  if (rootIdentity) await assertSameRoot(root, rootIdentity)
  const relativePath = path.posix.join(relativeParentPath, basename)
  // `mode`, `mkdir` and `overwrite` go along with the spread. `maxBytes` has no effect there;
  // `bytesOf` and `copyInto` enforce it.
  await writeTarget(root, await resolveMutationTarget(root, { relativePath }), { ...target, write })
}

async function assertSameRoot({ rootReal }: WorkspaceRoot, expected: FileIdentity): Promise<void> {
  const folder = await open(rootReal)
  const found = await folder.stat({ bigint: true }).finally(() => folder.close())
  if (!isSameFile(found, expected)) throw new FsSafeError('path-mismatch', 'root changed during write')
}

async function bytesOf(input: PinnedInput, maxBytes = Number.POSITIVE_INFINITY): Promise<Buffer> {
  if (input.kind === 'buffer') {
    const { data, encoding } = input
    const bytes = typeof data === 'string' ? Buffer.from(data, encoding) : Buffer.from(data)
    assertSize(bytes.length, maxBytes)
    return bytes
  }
  const pieces: Buffer[] = []
  let size = 0
  for await (const piece of input.stream) {
    pieces.push(Buffer.from(piece))
    size += pieces.at(-1)?.length ?? 0
    // Throwing out of `for await` also destroys the stream, so its source stops. With a limit of
    // 1500 and pieces of 1000 the second piece ends it, and the rest is never gathered.
    assertSize(size, maxBytes)
  }
  return Buffer.concat(pieces)
}

async function copyInto(
  file: FileHandle,
  sourcePath: string,
  expected: FileIdentity,
  maxBytes = Number.POSITIVE_INFINITY,
) {
  const source = await open(sourcePath, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  try {
    // Asks the open handle and not the path, so the file compared here is the one read below,
    // wherever the path leads later.
    if (!isSameFile(await source.stat({ bigint: true }), expected)) {
      throw new FsSafeError('path-mismatch', 'source changed during write')
    }
    const piece = Buffer.alloc(PIECE)
    for (let size = 0; ; ) {
      // A read may bring less than was asked for, so the position grows by what came. A source of
      // 2,000,000 bytes typically gives 1,048,576, then 951,424, then 0, which ends the loop.
      const { bytesRead } = await source.read(piece, 0, PIECE, size)
      if (!bytesRead) return
      size += bytesRead
      // Comes before the append, so the target never holds more than `maxBytes`. The throw makes
      // the writer remove what it began.
      assertSize(size, maxBytes)
      // `subarray` shares its memory with `piece`, so the append has to finish before the next
      // read overwrites it.
      await file.appendFile(piece.subarray(0, bytesRead))
    }
  } finally {
    await source.close()
  }
}
