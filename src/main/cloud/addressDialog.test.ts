/*
 * Checks the cloud settings, the sorting of failures, and the whole dialog loop against a local
 * test cloud. The dialog test scripts the pressed buttons and collects what is shown and copied,
 * so the order of the scripted answers, the number of failures and the final counts depend on each
 * other.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { makeUserData } from '../accounts/testAccounts'
import { createNetwork } from '../foundation/network'
import { classifyEndpointManifestFailure, createAddressDialog } from './addressDialog'
import { hasCloud, readCloudAddresses } from './addresses'
import { startCloud } from './testing'

test('which settings make a cloud', () => {
  const at = (env: Record<string, string>, region: 'cn' | 'global' | 'dev' = 'global') =>
    readCloudAddresses(env, region)
  expect(hasCloud(at({}))).toBe(false)
  // Plain http to another host and a blank setting both count as no address.
  expect(hasCloud(at({ TOVRA_CLOUD_GLOBAL_URL: 'http://cloud.test', TOVRA_CLOUD_CN_URL: ' ' }))).toBe(false)
  const both = { TOVRA_CLOUD_GLOBAL_URL: 'https://g.test', TOVRA_CLOUD_CN_URL: 'http://127.0.0.1:9' }
  // "cn" can be home here only because http to the loopback address was accepted; had it been
  // dropped, "global" would be the one realm left.
  expect(at(both, 'cn')).toMatchObject({ buildRealm: 'cn', crossRealmOrgLoginEnabled: true })
  expect(at(both, 'dev')).toMatchObject({ buildRealm: 'global', crossRealmOrgLoginEnabled: false })
  // The region asked for is "global", yet the only realm with an address wins.
  expect(at({ TOVRA_CLOUD_CN_URL: 'https://c.test' })).toMatchObject({ buildRealm: 'cn' })
})

test('whether trying again can help', () => {
  const kinds = {
    network: ['http-500', 'http-407', 'http-408', 'http-425', 'http-429', 'timeout-8000ms', 'ENOTFOUND'],
    config: ['http-404', 'http-302', 'missing-manifest-base-url'],
  }
  for (const [kind, details] of Object.entries(kinds)) {
    for (const detail of details) expect(classifyEndpointManifestFailure(`fetch-failed:${detail}`), detail).toBe(kind)
  }
  expect(classifyEndpointManifestFailure('invalid-manifest')).toBe('config')
})

test('who wants to sign in is told that the addresses can’t be had, may copy why, and try again', async () => {
  const cloud = await startCloud()
  const network = createNetwork({ userDataDir: makeUserData(), env: {}, realmManifestBaseUrls: cloud.urls })
  // Registered before the first expectation, so the cloud and the network are closed even when one
  // fails.
  onTestFinished(async () => {
    network.dispose()
    await cloud.close()
  })
  // Two rounds with two requests each, one for the manifest and one for the capture, use up the
  // four failures; the next `ensure` succeeds.
  cloud.fail('/endpoint.json', { kind: 'status', status: 503, times: 4 })
  const logs = makeUserData()
  const shown: string[] = []
  const copied: string[] = []
  // Indexes of buttons: copy, then retry, then exit. Copying shows the box again without a new
  // round, which makes three boxes for two rounds.
  const answers = [1, 0, 2]
  const ensure = createAddressDialog({
    network,
    shell: {
      dialogs: {
        showMessageBox: async ({ message, detail }: { message: string; detail?: string }) => {
          shown.push(`${message} ${detail}`)
          return answers.shift() ?? 2
        },
      } as never,
      paths: { logs } as never,
      clipboard: { writeText: async (text: string) => void copied.push(text) } as never,
    },
    // Gives the key back with its values, so that the expectations don't hang on translated
    // wording.
    t: (key, values) => `${key} ${Object.values(values ?? {})}`,
    log: { debug() {}, info() {}, warn() {}, error() {}, fatal() {} },
  })
  await expect(ensure()).rejects.toMatchObject({ code: 'USER_CANCELLED' })
  expect(shown).toHaveLength(3)
  expect(shown[0]).toMatch(/network\.title[\s\S]*http-503/)
  expect(shown[1]).toContain('copy.success')
  expect(copied[0]).toMatch(/proxy=DIRECT dns=127\.0\.0\.1 tcp=\d+ms/)
  const files = fs.readdirSync(logs, { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.json'))
  // Both rounds made a capture, but the second removed that of the first.
  expect(files).toHaveLength(1)
  expect(copied[0]).toContain('endpoint-netlog-')
  expect(JSON.parse(fs.readFileSync(path.join(logs, files[0] ?? ''), 'utf8'))).toMatchObject({
    events: [{ event: 'request' }, { event: 'response', status: 503 }, { event: 'end' }],
  })
  await ensure()
  expect(shown).toHaveLength(3)
})
