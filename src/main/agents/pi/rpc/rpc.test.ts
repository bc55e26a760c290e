/*
 * Checks how PiRpcProcess matches requests with answers, how a byte stream is cut into lines and
 * how pi's messages are cleaned, with no pi process behind it. In the request tests speak supplies
 * a transport held in memory: written lines land in a list, and the test plays pi by handing lines
 * to receiveLine. A request stays open until the test answers it, lets its time run out or reports
 * an end. The remaining tests call plain functions with fixed input.
 */
import { describe, expect, it, vi } from 'vitest'
import { createLineReader } from '../../../foundation/lineReader'
import type { PiEvent } from '../protocol'
import {
  classifyTransportFailure,
  explainErrorOutput,
  redactCredentialText,
  sanitizeStartupDiagnostic,
} from './diagnostics'
import { PiRpcProcess, PiRpcRequestTimeoutError, type PiTransport } from './rpcProcess'

function speak(transport: Partial<PiTransport> = {}) {
  const written: { id: string; type: string }[] = []
  const events: PiEvent[] = []
  const rpc = new PiRpcProcess({
    transport: {
      writeLine: async (line) => void written.push(JSON.parse(line)),
      close: async () => undefined,
      ...transport,
    },
    log: { warn: () => undefined },
    onEvent: (event) => events.push(event),
  })
  const answer = (id: string | undefined, data = {}) =>
    rpc.receiveLine(JSON.stringify({ type: 'response', id, success: true, data }))
  return { rpc, written, events, answer }
}

describe('requests to pi', () => {
  it('find their answers in any order, and everything else is an event', async () => {
    const { rpc, written, events, answer } = speak()
    const [first, second] = [rpc.request({ type: 'get_state' }), rpc.request({ type: 'get_tree' })]
    answer(written[1]?.id, { which: 2 })
    rpc.receiveLine('{"type":"agent_start"}')
    answer(written[0]?.id, { which: 1 })
    expect((await first).data).toEqual({ which: 1 })
    expect((await second).data).toEqual({ which: 2 })
    expect(events).toEqual([{ type: 'agent_start' }])
  })

  it('have a time limit, which events can prolong', async () => {
    vi.useFakeTimers()
    try {
      const { rpc } = speak()
      const failed = vi.fn()
      const options = { timeoutMs: 100 }
      rpc.request({ type: 'get_state' }, options).catch((error) => failed('plain', error))
      rpc
        .request({ type: 'compact' }, { ...options, refreshTimeoutOnEvent: true })
        .catch((error) => failed('kept', error))
      // The event at 80 ms restarts only the timer of compact, which now ends at 180. At 160 the
      // plain request has failed at its 100 ms, and at 240 both have.
      await vi.advanceTimersByTimeAsync(80)
      rpc.receiveLine('{"type":"compaction_start"}')
      await vi.advanceTimersByTimeAsync(80)
      expect(failed.mock.calls).toEqual([['plain', expect.any(PiRpcRequestTimeoutError)]])
      await vi.advanceTimersByTimeAsync(80)
      expect(failed).toHaveBeenCalledTimes(2)
    } finally {
      vi.useRealTimers()
    }
  })

  it('fail with the process, and only the reading of entries with an answer that is too long', async () => {
    const { rpc } = speak()
    const entries = rpc.request({ type: 'get_entries' })
    const prompt = rpc.request({ type: 'prompt' })
    rpc.failOversizedPending()
    // The refusal resolves the request instead of rejecting it. The prompt stays open until
    // noteEnd, whose error also meets later requests.
    expect(await entries).toMatchObject({ success: false })
    rpc.noteEnd(new Error('pi process exited (code=1)'))
    await expect(prompt).rejects.toThrow('code=1')
    await expect(rpc.request({ type: 'get_state' })).rejects.toThrow('code=1')
  })

  it('end with the process; a session that lives on elsewhere is told of', async () => {
    const close = vi.fn(async () => undefined)
    const { rpc } = speak({ close, killRemoteSession: () => Promise.reject(new Error('no route')) })
    // The failed kill must not keep the transport from being closed, so its error is thrown only
    // afterwards.
    await expect(rpc.close()).rejects.toThrow('no route — remote daemon session may still be running')
    expect(close).toHaveBeenCalled()
  })
})

it('cuts a stream at line feeds only, wherever its pieces end', () => {
  const lines: string[] = []
  const onOversized = vi.fn()
  const read = createLineReader({ onLine: (line) => lines.push(line), onOversized }, 12)
  // Fed byte by byte, so the two bytes of ä and the three of U+2028 arrive apart. The empty line
  // and the unfinished last one are not reported.
  const bytes = Buffer.from('"ä\u2028b"\n\nmuch too long a line\nlast\nno end')
  for (const byte of bytes) read(Buffer.from([byte]))
  expect(lines).toEqual(['"ä\u2028b"', 'last'])
  expect(onOversized).toHaveBeenCalledTimes(1)
})

it('says why pi could not be asked for its commands', () => {
  const codes = ['pi RPC timeout after 5ms: x', 'PI process exited (code=1)', 'socket hang up'].map(
    (message) => classifyTransportFailure(message).code,
  )
  expect(codes).toEqual(['timeout', 'process_unavailable', 'rpc_failed'])
})

it('tells why a process ended without keys and folders', () => {
  // A quoted path may contain spaces, as it ends at its quote. A loose one ends before a colon
  // followed by a space, so the colon of a drive stays inside.
  expect(sanitizeStartupDiagnostic("Cannot find '/home/me/my work/a.ts': gone")).toBe("Cannot find '<path:a.ts>': gone")
  expect(sanitizeStartupDiagnostic('in C:\\Users\\me\\a.ts: no such file')).toBe('in <path:a.ts>: no such file')
  expect(sanitizeStartupDiagnostic('    at run (/x/y.js:1:2)')).toBe('')
  // OTHER_KEYS does not match this shape, so the replacement comes from the shared redaction.
  expect(redactCredentialText(`refused ${'ghp_'}${'a'.repeat(30)} today`)).toBe('refused [REDACTED] today')
  const output =
    '/x/cli.js:3\nthrow new Error()\n\nError: the folder is gone\n    at a (/x/cli.js:3:1)\n\nNode.js v22.24.0\n'
  expect(explainErrorOutput(output)).toBe('Error: the folder is gone')
})
