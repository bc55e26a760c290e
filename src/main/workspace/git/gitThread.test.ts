/*
 * Checks that git run through a worker thread behaves like git run directly: bytes, failures,
 * cancelling and the loss of the thread. The worker is bundled from source once into a temporary
 * folder, which also serves as the repository.
 */
import fs from 'node:fs'
import path from 'node:path'
import { build } from 'esbuild'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { createGitThread } from './gitThread'

let folder: string
let git: ReturnType<typeof createGitThread>

beforeAll(async () => {
  folder = makeTestDir()
  await build({
    entryPoints: [path.resolve('src/workers/git.ts')],
    outfile: path.join(folder, 'git.js'),
    bundle: true,
    platform: 'node',
    format: 'cjs',
  })
  git = createGitThread(folder)
})
afterAll(() => {
  git.dispose()
  fs.rmSync(folder, { recursive: true, force: true })
})

const run = (...args: string[]) => git.run(args, folder, {})

test('git answers bytes from the thread, and its failures are the same as without one', async () => {
  await run('init', '-q')
  // The byte 0xff is not valid UTF-8, so a detour through text on the way in or out would change
  // the content.
  const { stdout } = await git.run(['hash-object', '-w', '--stdin'], folder, { input: Buffer.from([0xff, 0, 10]) })
  expect((await run('cat-file', 'blob', stdout.toString().trim())).stdout).toEqual(Buffer.from([0xff, 0, 10]))
  await expect(run('rev-parse', '--verify', 'HEAD')).rejects.toMatchObject({ exitCode: 128, stderr: /fatal/ })
  await expect(git.run(['status'], path.join(folder, 'missing'), {})).rejects.toMatchObject({
    exitCode: undefined,
    cause: { code: 'ENOENT' },
  })
})

test('a run that is cancelled ends, others go on; without the thread none waits for ever', async () => {
  const abort = new AbortController()
  // The alias writes to stderr before it sleeps. That triggers `onReport`, so the abort comes only
  // once the run is really under way.
  const sleeping = ['-c', 'alias.wait=!echo began >&2; sleep 60', 'wait']
  const cancelled = git.run(sleeping, folder, { signal: abort.signal, onReport: () => abort.abort() })
  const other = run('--version')
  await expect(cancelled).rejects.toMatchObject({ cause: { message: 'the run was cancelled' } })
  expect(String((await other).stdout)).toContain('git version')
  const lost = git.run(['-c', 'alias.wait=!sleep 2', 'wait'], folder, {})
  // The run in progress must be rejected rather than stay pending, while the call after it must
  // still work without the thread.
  git.dispose()
  await expect(lost).rejects.toThrow('has ended')
  expect(String((await run('--version')).stdout)).toContain('git version')
})
