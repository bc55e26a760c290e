/*
 * Plays one story about the notes that agents share, with the app driven through its window and a
 * scripted model server answering for the agents. The requests which that server records show what
 * each agent was told. A Claude Code session writes a note once sharing is switched on, sessions
 * of Codex and pi receive it, and the user then edits it and moves it to the trash. Each step
 * needs the state left by the one before, so their order can't change.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { addProviderForAll, beginSession, installPi } from './support/allAgents'
import { freshHome, startApp, until } from './support/app'
import { idle, openConversation, say } from './support/conversation'
import { pathWith } from './support/host'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS

test('what one agent notes all others know in the next session, as the user has corrected it', async () => {
  const args = {
    type: 'feedback',
    name: 'indentation',
    title: 'Indentation',
    description: 'How to indent here',
    body: 'Indent with tabs, since Ada asked for it.',
  }
  // The two rules make one round trip: "tabs please" is answered with a call of memory_write, and
  // a result that holds "ok":true with the sentence. Seeing that sentence on the page therefore
  // proves that the tool reported success.
  const model = await modelServer([
    { toolResult: /"ok":true/, answer: { text: 'I will keep that in mind.' } },
    {
      user: 'tabs please',
      answer: { toolCalls: [{ name: 'mcp__marnu_memory__call_tool', input: { name: 'memory_write', args } }] },
    },
  ])
  const home = freshHome()
  installPi(home)
  const app = await startApp({ home, env: { PATH: pathWith(path.dirname(codexProgram)) } })
  const { page } = app
  const folder = path.join(home, 'project')
  fs.mkdirSync(folder)
  const provider = await addProviderForAll(page, model)
  const openSettings = () =>
    page.evaluate(() => {
      location.hash = '#/settings?tab=personalization'
    })
  // All agents talk to the same server, so the newest request with this text is taken. It is
  // undefined if no request has it.
  const request = (text: string) => model.requests.findLast(({ userText }) => userText.includes(text))?.body
  const told = (text: string) => JSON.stringify(request(text))

  await beginSession(page, 'claude-code', folder, provider)
  const first = await page.evaluate(() => location.hash)
  await say(page, 'hello claude')
  await idle(page)
  // Shows that Claude Code's own memory is in use while sharing is off, which gives the opposite
  // check after the switch its meaning.
  expect(told('hello claude')).toContain('MEMORY.md')

  await openSettings()
  await page.getByRole('switch', { name: 'Agents share their notes' }).click()
  // The next prompt must not go out before the switch stands at on, or it could still be made with
  // the old setting.
  await page.getByRole('switch', { name: 'Agents share their notes', checked: true }).waitFor()
  await openConversation(page, first)
  await say(page, 'tabs please')
  await page.getByText('I will keep that in mind.').waitFor({ timeout: 60_000 })
  await idle(page)
  // Its own notes rest.
  expect(told('tabs please')).not.toContain('MEMORY.md')
  await page.getByText('Noted:').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/noted.png` })

  for (const agent of ['codex', 'pi'] as const) {
    await beginSession(page, agent, folder, provider)
    await say(page, `hello ${agent}`)
    await idle(page)
    // The phrase comes from the body of the note, not its title or description, so the whole note
    // must have reached the new session.
    expect(told(`hello ${agent}`)).toContain('since Ada asked for it')
  }

  await openSettings()
  await page.getByRole('button', { name: 'Open “Indentation”' }).click()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/note.png` })
  await page.getByRole('dialog').getByRole('textbox', { name: 'Note' }).fill('Indent with two spaces.')
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/notes.png` })

  // In the session that noted it, too.
  await openConversation(page, first)
  await say(page, 'and now')
  await idle(page)
  // Just the system prompt is searched, because the messages of this session can still hold the
  // old wording as the input of the memory_write call.
  const system = JSON.stringify(request('and now')?.system)
  expect(system).toContain('Indent with two spaces.')
  expect(system).not.toContain('since Ada asked for it')
  // Undo must not throw away the user's own wording: the note was edited after the agent wrote it,
  // so it is refused.
  await page.getByRole('button', { name: 'Undo' }).click()
  await page.getByText('This note has changed since, and stays as it is.').waitFor()

  await openSettings()
  await page.getByRole('button', { name: 'Move “Indentation” to the trash' }).click()
  await page.getByText('There are no notes yet.').waitFor()
  // The button that had the focus goes away with the last note, so the focus has to land on the
  // panel for the keyboard to go on from there.
  await page.locator('[role="tabpanel"]:focus').waitFor()
  // The file name is made of type and name: "feedback" and "indentation" give
  // feedback_indentation.md.
  await until('the note to be in the trash', async () =>
    fs.existsSync(path.join(home, '.local/share/Trash/files/feedback_indentation.md')),
  )
  await model.close()
})
