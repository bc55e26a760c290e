/*
 * Packs and unpacks real folders through runArchiveOperation, in the test's own process. Before
 * each test a fresh folder gets an empty `work` as root, and the archive comes to lie beside it.
 * The first tests seal with `create`; the later ones let `forge` build an archive by hand and
 * unpack it into root as a foreign one.
 */
import { execFileSync } from 'node:child_process'
import { createCipheriv, randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { gzipSync } from 'node:zlib'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { makeTestDir } from '../../../foundation/testProcesses'
import { inFolder, listTree } from './archivedTree'
import { runArchiveOperation } from './archiveOperations'
import { TAR_END, tarHeader } from './tar'

let folder: string
let root: string
/**
 * An archive opens only with the pair that sealed it, so create, extract and forge share this one:
 * 32 bytes for AES-256, 12 as GCM's usual nonce.
 */
const secret = { key: randomBytes(32), iv: randomBytes(12) }
const at = (name: string) => path.join(folder, name)
const create = (inGit: readonly string[] = []) =>
  runArchiveOperation({ operation: 'create', root, file: at('archive'), leftOut: ['cache'], inGit, ...secret })

beforeEach(() => {
  folder = makeTestDir()
  root = at('work')
  fs.mkdirSync(root)
})
afterEach(() => {
  // One test leaves folders with mode 0o555, whose entries can't be removed until the owner may
  // write again.
  execFileSync('chmod', ['-R', 'u+rwx', folder])
  fs.rmSync(folder, { recursive: true })
})

async function contentOf(tree: string) {
  const entries = await listTree(tree)
  return entries.map(({ name, kind, stats, target }) => {
    const content = kind === 'file' ? fs.readFileSync(inFolder(tree, name), 'latin1') : target
    // The archive holds whole seconds, so fractions are cut. Directories and links are unpacked
    // without their times and count as 0.
    return [name, kind, stats.mode, kind === 'file' ? Math.trunc(stats.mtimeMs / 1000) : 0, content]
  })
}

test('whatever a folder holds comes back as it was', async () => {
  const long = path.join(root, 'x'.repeat(120), 'y'.repeat(120))
  fs.mkdirSync(long, { recursive: true })
  fs.writeFileSync(path.join(long, 'file'), 'deep')
  fs.writeFileSync(path.join(root, ' a\n"b" \'c\' .sh'), '#!/bin/sh', { mode: 0o755 })
  // These two bytes are no valid UTF-8: a name taken for text would come back different.
  fs.writeFileSync(Buffer.concat([Buffer.from(`${root}/caf`), Buffer.from([0xe9, 0xff])]), 'no text')
  fs.writeFileSync(path.join(root, 'naïve'), randomBytes(300_000))
  fs.writeFileSync(path.join(root, 'empty'), '')
  fs.utimesSync(path.join(root, 'empty'), 1e9, 1e9)
  fs.symlinkSync('/etc/passwd', path.join(root, 'out'))
  fs.symlinkSync(`../${'z'.repeat(150)}`, path.join(root, 'dangling'))
  fs.mkdirSync(path.join(root, 'nested/.git'), { recursive: true })
  fs.writeFileSync(path.join(root, 'nested/.git/HEAD'), 'ref: refs/heads/main')
  fs.mkdirSync(path.join(root, 'locked'))
  fs.writeFileSync(path.join(root, 'locked/module'), 'read only')
  // With this mode no new file fits in, so `module` comes back only if modes are set after the
  // files are written.
  fs.chmodSync(path.join(root, 'locked'), 0o555)
  // Taken before `cache` and `in git` exist, so the comparison below also shows that both were
  // left out.
  const before = await contentOf(root)
  fs.mkdirSync(path.join(root, 'cache'))
  fs.writeFileSync(path.join(root, 'cache/big'), 'again any time')
  fs.writeFileSync(path.join(root, 'in git'), 'known')

  const { tag } = await create(['in git'])
  fs.mkdirSync(at('back'))
  const extract = { operation: 'extract', file: at('archive'), target: at('back'), ...secret } as const
  await runArchiveOperation({ ...extract, tag })
  expect(await contentOf(at('back'))).toEqual(before)

  fs.mkdirSync(at('forged'))
  // With a wrong tag the first pass over the archive fails, before extract makes anything; hence
  // the empty folder.
  const other = { ...extract, target: at('forged'), tag: randomBytes(16) }
  await expect(runArchiveOperation(other)).rejects.toThrow()
  expect(fs.readdirSync(at('forged'))).toEqual([])
})

test('a folder that changes while it is packed leaves no archive', async () => {
  // Random bytes don't shrink, and above 1 MiB they are streamed, which gives the timer time to
  // add `log` before the stamps are compared.
  fs.writeFileSync(path.join(root, 'big'), randomBytes(6_000_000))
  const packing = create()
  const writing = setInterval(() => fs.appendFileSync(path.join(root, 'log'), 'line'), 1)
  await expect(packing.finally(() => clearInterval(writing))).rejects.toThrow()
  expect(fs.existsSync(at('archive'))).toBe(false)
})

const file = (name: string) => ({ name, kind: 'file', target: '' }) as const
const link = (name: string, target: string) => ({ name, kind: 'link', target }) as const

/** As a program writes it that wants to get out of the folder. */
async function forge(entries: readonly (ReturnType<typeof file> | ReturnType<typeof link>)[]) {
  const tar = entries.flatMap((entry) => [...tarHeader({ ...entry, mode: 0o644, mtimeSeconds: 0, size: 0 })])
  const cipher = createCipheriv('aes-256-gcm', secret.key, secret.iv)
  const sealed = [cipher.update(gzipSync(Buffer.concat([...tar, TAR_END]))), cipher.final()]
  fs.writeFileSync(at('archive'), Buffer.concat(sealed))
  const extract = { operation: 'extract', file: at('archive'), target: root, isForeign: true } as const
  return runArchiveOperation({ ...extract, ...secret, tag: cipher.getAuthTag() })
}

// The first four fail by their own segments. In the last the link is skipped, `out` never becomes
// a known directory, and so `out/evil` has no parent.
test.each([
  ['upwards', [file('../evil')]],
  ['upwards from within', [file('a/../../evil')]],
  ['from the root', [file('/tmp/evil')]],
  ['into the settings of git', [file('.GIT')]],
  ['through a link', [link('out', '..'), file('out/evil')]],
])('an archive that leads %s writes nothing', async (_, entries) => {
  await expect(forge(entries)).rejects.toThrow('outside of its folder')
  expect(fs.readdirSync(folder).sort()).toEqual(['archive', 'work'])
})

test('links from another computer lead only to places in the folder', async () => {
  fs.mkdirSync(path.join(root, 'sub'))
  const inside = [link('a', 'sub/x'), link('b', '.')]
  // `d` goes up one level from a name of one segment, already too far; `e` has its `..` behind
  // `b`, itself a link.
  const outside = [link('c', '/etc/passwd'), link('d', '../e'), link('e', 'b/../..')]
  await forge([...inside, ...outside])
  expect(fs.readdirSync(root).sort()).toEqual(['a', 'b', 'sub'])
})
