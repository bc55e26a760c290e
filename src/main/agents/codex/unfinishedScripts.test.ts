/*
 * Runs a conversation against a model server with scripted answers and lets the model leave its
 * script while a command of it still runs. The first test has the model obey the reminder, so the
 * script gets to its end within the one turn. The second has no answer for the reminder, so the
 * turn runs out of reminders and ends with an error.
 */
import fs from 'node:fs'
import { describe, expect, it } from 'vitest'
import type { Answer } from '../../../../e2e/support/modelServer'
import { dataOf, readText } from '../testing/conversation'
import { begin } from './testing'

const call = (name: string, input: Readonly<Record<string, unknown>>): Answer => ({ toolCalls: [{ name, input }] })
/**
 * The script hands back after 300 ms, while its first command sleeps for 2 s. The second command
 * is therefore called only if the turn still lives by then.
 */
const script = `// @exec: {"yield_time_ms": 300}
text((await tools.exec_command({ cmd: 'sleep 2; echo first >> done' })).output)
await tools.exec_command({ cmd: 'echo second >> done' })`

describe('a script that a model of Codex has begun', { timeout: 60_000 }, () => {
  it('is ended in the same turn when the model forgets it', async () => {
    const { converse, workingDir } = await begin(
      [
        { toolResult: 'Script running', times: 1, answer: { text: 'That is all.' } },
        { toolResult: 'Script completed', answer: { text: 'Now it is.' } },
        { user: 'Wait for cell ID 1.', answer: call('functions:wait', { cell_id: '1', yield_time_ms: 20_000 }) },
        { user: 'RUN', answer: call('functions:exec', { script }) },
      ],
      { hasToolGroups: true },
    )
    const conversation = await converse({ model: 'gpt-6.3-astra', permissionMode: 'bypassPermissions' })
    const turn = await conversation.turn('RUN')
    expect(readText(turn)).toEqual(['That is all.', 'Now it is.'])
    expect(dataOf(turn, 'tool_use')).toHaveLength(2)
    expect(turn.at(-1)).toMatchObject({ type: 'done', data: { status: 'completed' } })
    // The second line is there only when the turn outlived the model's first goodbye.
    expect(fs.readFileSync(`${workingDir}/done`, 'utf8')).toBe('first\nsecond\n')
  })

  it('is named when the model will not wait for it', async () => {
    const { converse, server } = await begin([{ user: 'RUN', answer: call('functions:exec', { script }) }], {
      hasToolGroups: true,
    })
    const conversation = await converse({ model: 'gpt-6.3-astra', permissionMode: 'bypassPermissions' })
    const turn = await conversation.turn('RUN')
    expect(turn.at(-1)).toMatchObject({ type: 'error', data: { reason: 'yield-continuation-not-retrieved' } })
    // The reminder's first sentence has these words, so five requests are the five that
    // MAX_REMINDERS allows.
    expect(server.requests.filter(({ userText }) => userText.includes('exec cell'))).toHaveLength(5)
  })
})
