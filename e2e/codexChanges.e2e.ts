/*
 * Lets Codex change files in three ways within one turn, through a subagent's patch, an append and
 * a new file, and then undoes them from the page. The folder is filled by the test itself and
 * compared in full after taking back. The model's rules tell the main agent and the subagent apart
 * by what their requests contain.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { codexProgram, withToolGroups } from '../src/main/agents/codex/testing'
import { openSessionWith } from './support/allAgents'
import { startApp } from './support/app'
import { idle, say } from './support/conversation'
import { pathWith } from './support/host'
import type { ScriptedRequest } from './support/modelRequests'
import { modelServer } from './support/modelServer'

/**
 * The screenshot is taken only if this variable names a folder; the checks are the same without
 * it.
 */
const { SHOTS } = process.env
const env = { PATH: pathWith(path.dirname(codexProgram)) }

test('what its commands and its subagents change is listed below the turn and goes back, also without a repository', async () => {
  // Turns the line "two" of notes.txt into "2" and leaves "one" alone.
  const patch = ['*** Begin Patch', '*** Update File: notes.txt', '@@', '-two', '+2', '*** End Patch'].join('\n')
  const spawn = { name: 'multi_agent_v1:spawn_agent', input: { message: 'mend the notes', agent_type: 'default' } }
  const command = (cmd: string) => ({ name: 'exec_command', input: { cmd } })
  // The main agent's later requests also hold "mend the notes", as part of its own spawn call.
  // Only the missing "change them" marks a request as the subagent's.
  const isOfSubagent = ({ body }: ScriptedRequest) => {
    const said = JSON.stringify(body)
    return said.includes('mend the notes') && !said.includes('change them')
  }
  const model = await withToolGroups(
    await modelServer([
      { when: isOfSubagent, times: 1, answer: { toolCalls: [command(`apply_patch <<'EOF'\n${patch}\nEOF`)] } },
      {
        user: 'change them',
        answer: { toolCalls: [spawn, command('echo more >> list.txt; sleep 3'), command('echo new > made.txt')] },
      },
    ]),
  )
  const app = await startApp({ env })
  const { page } = app
  const folder = await openSessionWith('codex', app, model, { wireProtocol: 'openai-responses' })
  // Written before the message goes out, so these contents are the state the turn starts from. The
  // same object serves as the expected result at the end.
  const files = { 'list.txt': 'one\n', 'notes.txt': 'one\ntwo\n' }
  for (const [name, text] of Object.entries(files)) fs.writeFileSync(path.join(folder, name), text)
  await say(page, 'change them')
  await idle(page)
  const card = page.getByRole('region', { name: '3 files changed' })
  for (const name of [...Object.keys(files), 'made.txt']) await card.getByText(name).waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/codex-changes.png` })
  await card.getByRole('button', { name: 'Take back' }).click()
  await card.getByRole('button', { name: 'Put back' }).waitFor()
  // Compares the whole folder, not only the two known files: made.txt has to be gone, list.txt has
  // to lose "more", and notes.txt has to read "two" again. A leftover directory would make the
  // read throw.
  const left = fs.readdirSync(folder).map((name) => [name, fs.readFileSync(path.join(folder, name), 'utf8')])
  expect(Object.fromEntries(left)).toEqual(files)
  await model.close()
})
