/*
 * Races becomeInstance calls within one process over a fresh data folder for each test. The
 * contenders share a process id and differ by their sockets, and the names passed as arguments
 * show who handed over.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { becomeInstance, type Instance } from './singleInstance'

let userData: string
beforeEach(() => {
  userData = fs.mkdtempSync(path.join(os.tmpdir(), 'instance-test-'))
})
afterEach(() => fs.rmSync(userData, { recursive: true, force: true }))

const start = (name: string, handedOver: string[] = []) =>
  becomeInstance({
    userData,
    args: [name],
    workingDir: '/',
    onSecondInstance: (args) => handedOver.push(...args),
  })

test('of several starts over the lock of a killed process one runs and gets the arguments of the others', async () => {
  // Nobody listens at this address, so the lock counts as stale even where a process 1 runs: the
  // socket decides, not the id.
  fs.writeFileSync(path.join(userData, 'instance.lock'), JSON.stringify({ pid: 1, address: `${userData}/gone` }))
  const names = ['a', 'b', 'c', 'd', 'e', 'f']
  const handedOver: string[] = []
  const instances = await Promise.all(names.map((name) => start(name, handedOver)))
  const [owner, ...others] = instances.filter((instance) => instance !== null)
  expect(others).toEqual([])
  const lost = names.filter((_, index) => instances[index] === null)
  expect(handedOver.sort()).toEqual(lost)
  owner?.release()
  // Neither lock, drafts nor socket folders may remain.
  expect(fs.readdirSync(userData)).toEqual([])
})

test('a start during the quitting of another waits for its end and then runs', async () => {
  const first = (await start('first')) as Instance
  first.quitting()
  const second = start('second')
  // The first still holds the lock and answers 'quitting', so the second keeps retrying until the
  // release.
  expect(await Promise.race([second, new Promise((resolve) => setTimeout(resolve, 200, 'waiting'))])).toBe('waiting')
  first.release()
  const owner = await second
  expect(owner).not.toBeNull()
  owner?.release()
})
