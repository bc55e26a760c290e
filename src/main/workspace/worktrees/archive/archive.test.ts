import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { makeTestDir } from '../../../foundation/testProcesses'
import { inFolder, listTree } from './archivedTree'
import { runArchiveOperation } from './archiveOperations'

let folder: string
let root: string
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
  execFileSync('chmod', ['-R', 'u+rwx', folder])
  fs.rmSync(folder, { recursive: true })
})

async function contentOf(tree: string) {
  const entries = await listTree(tree)
  return entries.map(({ name, kind, stats, target }) => {
    const content = kind === 'file' ? fs.readFileSync(inFolder(tree, name), 'latin1') : target
    return [name, kind, stats.mode, kind === 'file' ? Math.trunc(stats.mtimeMs / 1000) : 0, content]
  })
}

test('whatever a folder holds comes back as it was', async () => {
  const long = path.join(root, 'x'.repeat(120), 'y'.repeat(120))
  fs.mkdirSync(long, { recursive: true })
  fs.writeFileSync(path.join(long, 'file'), 'deep')
  fs.writeFileSync(path.join(root, ' a\n"b" \'c\' .sh'), '#!/bin/sh', { mode: 0o755 })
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
  fs.chmodSync(path.join(root, 'locked'), 0o555)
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
  const other = { ...extract, target: at('forged'), tag: randomBytes(16) }
  await expect(runArchiveOperation(other)).rejects.toThrow()
  expect(fs.readdirSync(at('forged'))).toEqual([])
})

test('a folder that changes while it is packed leaves no archive', async () => {
  fs.writeFileSync(path.join(root, 'big'), randomBytes(6_000_000))
  const packing = create()
  const writing = setInterval(() => fs.appendFileSync(path.join(root, 'log'), 'line'), 1)
  await expect(packing.finally(() => clearInterval(writing))).rejects.toThrow()
  expect(fs.existsSync(at('archive'))).toBe(false)
})
