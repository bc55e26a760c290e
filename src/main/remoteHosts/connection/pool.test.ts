/*
 * Checks that a pool refuses to connect to a host whose jump hosts lead back to it. Each row gives
 * host ids with their proxyJump; readConfigs turns them into configurations, and connecting to "a"
 * has to reject with the message about the circle.
 */
import os from 'node:os'
import path from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createLogger } from '../../foundation/logger'
import { createSshPool } from '.'

it.each([
  ['two hosts that lead to each other', { a: 'b', b: 'a' }],
  ['a host that is the first of two on the way to itself', { a: 'a,b', b: undefined }],
])('a way that leads in a circle is refused: %s', async (_what, ways) => {
  // With the variable pointing to this path, an agent login can't reach the agent of whoever runs
  // the test.
  vi.stubEnv('SSH_AUTH_SOCK', path.join(os.tmpdir(), 'nobody-listens'))
  onTestFinished(() => void vi.unstubAllEnvs())
  const pool = createSshPool({
    readConfigs: async () =>
      Object.entries(ways).map(([id, proxyJump]) => ({
        ...{ id, alias: id, hostname: '127.0.0.1', port: 1, user: 'me', authMethod: 'agent', source: '' },
        ...{ managedByMarnu: false, ...(proxyJump && { proxyJump }) },
        sshAuthentication: { identitiesOnly: false, configuredIdentityFiles: [] },
      })),
    hostKeys: { find: async () => ({ keys: [], revoked: [] }), trust: () => false },
    confirmFirstKey: async () => false,
    log: createLogger('test'),
  })
  onTestFinished(() => pool.close())
  await expect(pool.connect('a')).rejects.toThrow('leads in a circle')
})
