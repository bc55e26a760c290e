import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { freshHome, startApp } from './support/app'
import { bash, idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

// One message travels the whole road: composer, queue, session, Claude Code, model proxy, and back into the chat.

test('an answer streams into the chat and is there again after a restart', async () => {
  const home = freshHome()
  const model = await modelServer([{ user: 'greet me', answer: { text: ['Hello ', 'from ', 'the scripted model.'] } }])
  const app = await startApp({ home })
  await openSession(app, model)
  await say(app.page, 'greet me')
  await app.page.getByText('Hello from the scripted model.').waitFor()
  await idle(app.page)
  await app.quit()

  const again = await startApp({ home })
  await again.page.getByText('Hello from the scripted model.').waitFor()
  expect(await again.page.getByText('greet me', { exact: true }).count()).toBeGreaterThan(0)
  expect(await again.page.getByText('Hello from the scripted model.').count()).toBe(1)
  await model.close()
})

test('the agent asks before it runs a command: one is allowed, one denied', async () => {
  const model = await modelServer([
    bash('write the file', 'echo made-by-the-agent > proof.txt'),
    bash('delete the file', 'rm proof.txt'),
    { toolResult: /./, answer: { text: 'The turn is over.' } },
  ])
  const app = await startApp()
  const folder = await openSession(app, model)
  await say(app.page, 'write the file')
  await app.page.getByRole('button', { name: 'Allow', exact: true }).click()
  await app.page.getByText('The turn is over.').waitFor()
  expect(fs.readFileSync(path.join(folder, 'proof.txt'), 'utf8')).toBe('made-by-the-agent\n')
  await idle(app.page)

  await say(app.page, 'delete the file')
  await app.page.getByRole('button', { name: 'Deny', exact: true }).click()
  await idle(app.page)
  expect(fs.existsSync(path.join(folder, 'proof.txt'))).toBe(true)
  await model.close()
})
