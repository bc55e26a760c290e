/*
 * Ends a HostedRun in the middle of its start and checks that its tool connection, folder and exec
 * address are gone. It does so at two points: while `takeOver` still waits, and once the session
 * is being started. The start request comes in through the talk, as one from another computer
 * would.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { freshHome, until } from '../../../../../e2e/support/app'
import type { AgentStartOptions } from '../../../engine/types'
import { untilAborted } from '../../../foundation/untilAborted'
import { createToolBridge } from '../../../tools/bridge'
import { HostedRun } from './hostedRun'

const silent = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }

/**
 * The kind has to be `codex`, since no exec socket is opened for another.
 */
const wanted = {
  ...{ agentKind: 'codex', sessionId: 's1', model: 'm', effort: null, workingDir: '/far', note: '' },
  ...{ servers: [], ownTools: { server: 'own', names: [] } },
}

test.each(['before its agent', 'with its agent'])(
  'a run that ends while it starts leaves nothing open (%s)',
  async (at) => {
    const folder = path.join(freshHome(), 'runs')
    const bridge = createToolBridge(silent)
    const released = vi.fn()
    const started: AgentStartOptions[] = []
    let letBegin = () => {}
    const mayBegin = new Promise<void>((resolve) => {
      letBegin = resolve
    })
    const run = new HostedRun({
      ...{ folder, log: silent },
      // In the first case this holds the start back until `letBegin` is called, which comes after
      // `end`.
      takeOver: async () => (at === 'before its agent' ? mayBegin : Promise.resolve()).then(() => 'away-1'),
      bridge: {
        async connect(...given) {
          const connection = await bridge.connect(...given)
          // The real connection is released, and the spy counts it.
          return { ...connection, release: () => void released(connection.release()) }
        },
      },
      startSession: async (_kind, options) => {
        started.push(options)
        // The session never comes about, so only the abort gets the start out of here.
        return untilAborted(new Promise<never>(() => {}), options.signal)
      },
    })
    run.talk.receive(0, `${JSON.stringify({ t: 'ask', id: 1, method: 'start', args: wanted })}\n`)
    if (at === 'with its agent') await until('the agent', async () => started.length)
    // Not awaited yet: `end` waits for the start, which in the first case waits for `letBegin`.
    const ended = run.end('closed')
    letBegin()
    await ended
    // Zero of both in the first case, one of both in the second.
    expect(started).toHaveLength(released.mock.calls.length)
    expect(fs.existsSync(path.join(folder, 'away-1'))).toBe(false)
    for (const { deviceHosted } of started) {
      // A server that still listened would answer plain HTTP with a 404, and `fetch` would not
      // reject.
      await expect(fetch(String(deviceHosted?.execAddress).replace('ws', 'http'))).rejects.toThrow()
    }
    await bridge.dispose()
  },
)
