import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import net from 'node:net'
import path from 'node:path'
import { expect, it } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { askpassHelperScript } from '../programInput/askpass'
import { createAgentEnvironment } from '.'

it("gives agents the user's own environment, without what is the app's", () => {
  const env = {
    HOME: '/home/ann',
    Path: 'C:\\bin',
    https_proxy: 'http://proxy:3128',
    no_proxy: 'intra.net',
    NO_PROXY: 'intra.net, other.net',
    MAKEFLAGS: '-j9',
    MY_TOKEN: 'key',
    TOVRA_USER_DATA_DIR: '/data',
  }
  const resources = { maxConcurrentCommands: 0, processPriority: 'low', capToolchainThreads: true } as const
  const agent = createAgentEnvironment({ env, resources, platform: 'linux', cpuCount: 12 })
  expect(agent).toEqual({
    HOME: '/home/ann',
    Path: 'C:\\bin',
    https_proxy: 'http://proxy:3128',
    no_proxy: 'intra.net,other.net,127.0.0.1,localhost,::1',
    NO_PROXY: 'intra.net,other.net,127.0.0.1,localhost,::1',
    MAKEFLAGS: '-j9',
    MY_TOKEN: 'key',
    VITEST_MAX_FORKS: '4',
    VITEST_MAX_THREADS: '4',
    CARGO_BUILD_JOBS: '4',
  })
})

it('asks the owner for a password over a socket with an odd name', async () => {
  const folder = path.join(makeTestDir(), "it's")
  fs.mkdirSync(folder)
  const socket = path.join(folder, 's')
  const script = path.join(folder, 'askpass')
  fs.writeFileSync(script, askpassHelperScript(socket), { mode: 0o755 })
  const ask = (env: Record<string, string>) => () => execFileSync(script, ['Password?'], { env, stdio: 'pipe' })
  expect(ask({ MARNU_INPUT_ROUTE: 'r' })).toThrow()
  const server = net.createServer().listen(socket)
  await new Promise((resolve) => server.once('listening', resolve))
  expect(ask({})).toThrow()
  server.close()
})
