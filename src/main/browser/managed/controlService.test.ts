/*
 * Starts the control service on a free loopback port and checks over real HTTP which requests
 * reach the mocked `call`. Each `start` gets a fresh directory, so a token is generated there
 * unless the environment chooses another mode.
 */
import { readFileSync } from 'node:fs'
import http from 'node:http'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { freePort } from '../../../../e2e/support/host'
import { makeTestDir } from '../../foundation/testProcesses'
import { silentLogger } from '../../sessions/records.testing'
import { startBrowserControlService } from './controlService'

/**
 * Shared by the tests and never reset, so the check that it was not called needs the first test to
 * run first.
 */
const call = vi.fn(async ({ action }: { readonly action: string }) => ({ ok: true as const, action, data: {} }))

async function start(env: Readonly<Record<string, string>> = {}) {
  const [port, dir] = [await freePort(), path.join(makeTestDir(), 'agent-browser')]
  const all = { ...env, TOVRA_BROWSER_CONTROL_PORT: String(port) }
  const service = await startBrowserControlService({ env: all, dir, call, log: silentLogger })
  const post = (headers: http.OutgoingHttpHeaders) =>
    new Promise<number | undefined>((resolve, reject) => {
      // Node derives the Host header from this address and port, which the service accepts, unless
      // `headers` brings its own.
      const request = http.request({ port, host: '127.0.0.1', path: '/tabs', method: 'POST', headers }, (response) => {
        response.resume()
        resolve(response.statusCode)
      })
      request.on('error', reject).end()
    })
  return { post, dir, close: () => service?.close() }
}

test('only who has the token comes in, and no web page does', async () => {
  const { post, dir, close } = await start()
  const authorization = `Bearer ${readFileSync(path.join(dir, 'control-token'), 'utf8').trim()}`
  expect(await post({})).toBe(401)
  expect(await post({ authorization: 'Bearer x' })).toBe(401)
  // The token is right here and below: origin and host are checked before it, hence 403 and not
  // 401.
  expect(await post({ authorization, origin: 'https://example.com' })).toBe(403)
  expect(await post({ authorization, host: 'rebound.example.com' })).toBe(403)
  expect(call).not.toHaveBeenCalled()
  expect(await post({ authorization })).toBe(200)
  expect(call).toHaveBeenCalledWith({ action: 'tabs' }, { sessionId: 'browser-control' })
  close()
})

test('a password that is missing keeps everybody out, and without a port there is no service', async () => {
  const { post, close } = await start({ TOVRA_BROWSER_CONTROL_AUTH: 'password' })
  // With no password configured there is nothing to match, so even an empty one is refused.
  expect(await post({ 'x-marnu-password': '' })).toBe(401)
  close()
  const open = { env: {}, dir: makeTestDir(), call, log: silentLogger }
  expect(await startBrowserControlService(open)).toBeUndefined()
})
