/*
 * Checks that a conversation goes on when its record is damaged, its process hangs or its record
 * is huge. Each test brings about the trouble, resumes the conversation under its old id, and asks
 * for words said before. What counts is the last request that reached the scripted server: the
 * words in it show which source was used, the record on disk or what the app has kept.
 */
import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { expect, it } from 'vitest'
import { until } from '../../../../e2e/support/app'
import { closeAfterTest, ReadConversation } from '../testing/conversation'
import { begin, codexTestStart, startTestCodex } from './testing'

/**
 * Takes the first record it meets, so the home should hold just one. With none, the result is the
 * folder itself.
 */
function findRecord(home: string): string {
  const root = path.join(home, 'data/codex-home/sessions')
  const names = fs.readdirSync(root, { recursive: true, encoding: 'utf8' })
  return path.join(root, names.find((name) => name.endsWith('.jsonl')) ?? '')
}

// Of this session the app has kept "the word is apple".
it.each([
  {
    what: 'was cut off',
    // Of 10,000 bytes the first 6,000 stay, wherever in a line that ends.
    harm: (file: string) => fs.truncateSync(file, Math.floor(fs.statSync(file).size * 0.6)),
    knows: 'apple',
  },
  { what: 'is empty', harm: (file: string) => fs.truncateSync(file), knows: 'apple' },
  {
    what: 'was moved',
    // The new folder is a sibling of the old one and still under sessions, where a search of the
    // home can find the file. "cherry" stands in the record and not in what the app has kept, so
    // it proves that the file was found.
    harm(file: string) {
      const elsewhere = path.join(path.dirname(path.dirname(file)), 'elsewhere')
      fs.mkdirSync(elsewhere)
      fs.renameSync(file, path.join(elsewhere, path.basename(file)))
    },
    knows: 'cherry',
  },
  {
    what: 'was continued by an older Codex',
    harm(file: string) {
      // "pear" is said in this line alone. Finding it later shows that the record was read to its
      // end, although the line has no ordinal.
      const message = { type: 'message', role: 'user', content: [{ type: 'input_text', text: 'and pear' }] }
      const line = { timestamp: '2026-01-01T10:00:00.000Z', type: 'response_item', payload: message }
      fs.appendFileSync(file, `${JSON.stringify(line)}\n`)
    },
    knows: 'pear',
  },
])(
  'a conversation whose record $what goes on with what is known of it',
  { timeout: 60_000 },
  async ({ harm, knows }) => {
    const { home, workingDir, server, converse, adapter, lastRequest } = await begin([])
    const first = await converse()
    await first.turn('the word is cherry')
    const resumeSessionId = first.session.requestSessionId ?? ''
    // The first adapter ends before the file is harmed. The next one has nothing in memory and
    // must go by what is on disk.
    await adapter.dispose?.()
    harm(findRecord(home))

    const next = startTestCodex(home, server).adapter
    closeAfterTest(async () => next.dispose?.())
    const onInvalidResumeSession = async () => true
    const start = { ...codexTestStart(workingDir), sessionId: 'kept', resumeSessionId, onInvalidResumeSession }
    const second = new ReadConversation(await next.startSession(start))
    expect((await second.turn('which word?')).at(-1)).toMatchObject({ type: 'done' })
    expect(lastRequest()).toContain(knows)
  },
)

it('a conversation that hangs in a process which others still need goes on in the next one', {
  timeout: 60_000,
}, async () => {
  const { workingDir: cwd, hosts, converse, lastRequest } = await begin([])
  const first = await converse()
  await first.turn('the word is cherry')
  const threadId = first.session.requestSessionId ?? ''
  // This one works in the same process until the end.
  await hosts.lease('models')
  await first.session.close({ reason: 'test' })

  // Accepts connections but never answers. Port 0 lets the system choose a free one.
  const silent = http.createServer(() => {}).listen(0, '127.0.0.1')
  await once(silent, 'listening')
  closeAfterTest(async () => {
    // Requests without an answer stay open, and close alone would wait for them.
    silent.closeAllConnections()
    silent.close()
  })
  const url = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`
  const hanging = await hosts.lease('models')
  // The required server never finishes its start, and its own limit of 1000 seconds is far longer
  // than the 2 seconds that the request below waits. So it is the request that times out.
  const config = {
    model_providers: { marnu: { name: 'Scripted', base_url: url } },
    mcp_servers: { silent: { url, required: true, startup_timeout_sec: 1000 } },
  }
  // Codex closes a conversation only after everybody has left it.
  const listOpen = () => hanging.host.request<{ data: readonly string[] }>('thread/loaded/list', {})
  // While the thread is still loaded, resuming it might not start the silent server, and nothing
  // would hang.
  await until('its end in Codex', async () => !(await listOpen()).data.includes(threadId), 20_000)
  const resumption = hanging.host.request('thread/resume', { threadId, cwd, config }, { timeoutMs: 2000 })
  await expect(resumption).rejects.toThrow('timed out')
  hanging.replace('it does not answer', threadId)
  hanging.release()

  const second = await converse({ resumeSessionId: threadId })
  expect((await second.turn('which word?')).at(-1)).toMatchObject({ type: 'done' })
  expect(lastRequest()).toContain('cherry')
  // The history has moved into a new thread; the old id stays with the process that hangs.
  expect(second.session.requestSessionId).not.toBe(threadId)
})

it('a record of 200 MB that ends in the middle of a line opens, and keeps nobody waiting', {
  timeout: 120_000,
}, async () => {
  const { home, workingDir: cwd, converse, lastRequest } = await begin([])
  // The same id stands in the file's name and in its first line.
  const id = '01990000-0000-7000-8000-000000000000'
  const folder = path.join(home, 'data/codex-home/sessions/2026/01/01')
  fs.mkdirSync(folder, { recursive: true })
  const file = fs.openSync(path.join(folder, `rollout-2026-01-01T10-00-00-${id}.jsonl`), 'w')
  const timestamp = '2026-01-01T10:00:00.000Z'
  const write = (type: string, payload: object) =>
    fs.writeSync(file, `${JSON.stringify({ timestamp, type, payload })}\n`)
  const say = (text: string) =>
    write('response_item', { type: 'message', role: 'user', content: [{ type: 'input_text', text }] })
  const about = { originator: 'codex_cli_rs', cli_version: '0.80.0', source: 'cli', model_provider: 'marnu' }
  write('session_meta', { id, timestamp, cwd, ...about })
  say('the word is cherry')
  // 200 outputs of a million characters each make the 200 MB.
  const output = 'x'.repeat(1_000_000)
  for (let count = 0; count < 200; count++) {
    const call = { call_id: `call-${count}` }
    write('response_item', { type: 'function_call', name: 'exec_command', arguments: '{"cmd":"make"}', ...call })
    write('response_item', { type: 'function_call_output', output, ...call })
  }
  // One word stands before the bulk and one after it, so reading just one end of the file isn't
  // enough.
  say('the other word is pear')
  // Neither the JSON nor the line is finished, as after a crash in the middle of writing.
  fs.writeSync(file, `{"timestamp":"${timestamp}","type":"response_it`)
  fs.closeSync(file)

  // Measured only while the conversation opens: writing the file above blocks the event loop as
  // well and would spoil the result.
  const pauses = monitorEventLoopDelay({ resolution: 5 })
  pauses.enable()
  // Of this session the app has kept a word that the record lacks.
  const conversation = await converse({ sessionId: 'kept', resumeSessionId: id })
  pauses.disable()
  // The delay is in nanoseconds: 320,000,000 would be 320 ms and pass. The longest single pause
  // counts, not the total time.
  expect(pauses.max / 1e6).toBeLessThan(500)
  expect((await conversation.turn('which words?')).at(-1)).toMatchObject({ type: 'done' })
  // The first two words come from the record, the third from what the app has kept, so both
  // sources must have been joined.
  for (const word of ['cherry', 'pear', 'apple']) expect(lastRequest()).toContain(word)
})
