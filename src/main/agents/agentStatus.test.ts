import type { AgentStatus } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { createAgentStatus } from './agentStatus'

test('windows hear how a download ends, whoever began it, and a newer version takes no agent away', async () => {
  const pushed: AgentStatus[] = []
  let version: string | null = null
  const refuse = () => Promise.reject(new Error('not asked for'))
  const status = createAgentStatus({
    router: {
      handle: () => () => {},
      push: (_channel, value) => pushed.push((value as { status: AgentStatus }).status),
    },
    binaries: {
      find: async () => (version ? { binaryReady: true, binaryPath: 'codex' } : { binaryReady: false }),
      binaryVersion: async (kind) => ({
        kind,
        binaryPath: 'codex',
        version,
        latestVersion: null,
        updateAvailable: false,
        latestCheckFailed: false,
      }),
      ensure: refuse,
      update: refuse,
    },
    agents: [],
  })
  status.noteDownload('codex', 50)
  version = '1.0.0'
  await status.noteEnd('codex')
  status.noteDownload('codex', 10)
  await status.noteEnd('codex', new Error('no room'))
  expect(pushed).toEqual([
    { binaryReady: false, version: null, login: 'unknown', downloadPercent: 50 },
    { binaryReady: true, version, login: 'unknown', downloadPercent: null },
    { binaryReady: true, version, login: 'unknown', downloadPercent: 10 },
    { binaryReady: true, version, login: 'unknown', downloadPercent: null, error: 'no room' },
  ])
})
