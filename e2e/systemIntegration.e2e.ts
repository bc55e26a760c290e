/*
 * Checks how a start from outside reaches the app. In the first test further host processes, each
 * with one argument, steer the window that is already open. In the second the command that the
 * settings install does the same, and in the third a script brings up an app of its own or is
 * refused for want of a display. Every test works in a fresh home, and the host, the command and
 * the lock file find each other through it.
 */
import { execFile } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { promisify } from 'node:util'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { closedEnvironment, freshHome, spawnHost, startApp, until } from './support/app'
import { openSession } from './support/conversation'
import { modelServer } from './support/modelServer'

const run = promisify(execFile)

test('later starts lead the one window to a folder, a session or a word about a file; a first one opens its folder', async () => {
  const home = freshHome()
  for (const name of ['first', 'second one']) fs.mkdirSync(path.join(home, name))
  fs.writeFileSync(path.join(home, 'talk.mshare'), '')
  const model = await modelServer([])
  const app = await startApp({ home })
  await openSession(app, model)
  const session = app.page.url().split('/').at(-1)
  // Resolves when the later process has ended with code 0. So it has to hand its argument over and
  // go, while the window of the first one shows the result.
  const open = async (arg: string) => expect(await (await spawnHost(home, { args: [arg] })).ended).toBe(0)

  await open('second one')
  await app.page.getByRole('button', { name: 'Folder: second one' }).waitFor()
  await open(`marnu://session/${session}`)
  await app.page.getByRole('log').waitFor()
  expect(app.page.url()).toMatch(new RegExp(`${session}$`))
  await open('talk.mshare')
  await app.page.getByText('talk.mshare').waitFor()
  expect(app.pages()).toHaveLength(1)
  await app.quit()

  const next = await startApp({ home, args: ['first'] })
  await next.page.getByRole('button', { name: 'Folder: first' }).waitFor()
  // Opening folders, sessions and files must not start a turn, so the scripted model has heard
  // nothing.
  expect(model.requests).toHaveLength(0)
  await model.close()
})

test('the command of the settings hands a folder and a link to the app', async () => {
  const home = freshHome()
  const app = await startApp({ home })
  await app.page.evaluate(() => {
    location.hash = '#/settings?tab=general'
  })
  for (const name of ['Command for terminals', 'Open Marnu when I log in']) {
    await app.page.getByRole('switch', { name }).click()
  }
  const loginItem = () =>
    app.page.evaluate(() => (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.loginItem.get())
  // Polled, because a click returns before the app need have stored the setting.
  await expect.poll(loginItem).toEqual({ openAtLogin: true })
  expect(fs.readdirSync(path.join(home, '.config/autostart'))).toEqual(['marnu.desktop'])

  const command = path.join(home, '.local/bin/marnu')
  await expect.poll(() => fs.existsSync(command)).toBe(true)
  const project = path.join(home, 'project')
  fs.mkdirSync(project)
  // The working directory matters: '.' has to arrive as the project folder, not as the folder of
  // the app that is already running.
  const marnu = (...args: string[]) => run(command, args, { cwd: project, env: closedEnvironment(home) })
  await marnu('.')
  await app.page.waitForURL(/cc-agent\/new/)
  await marnu('marnu://settings?connect=deepseek')
  await app.page.getByRole('heading', { name: 'DeepSeek' }).waitFor()
  const variables = { ANTHROPIC_BASE_URL: 'https://models.example', ANTHROPIC_AUTH_TOKEN: 'sk-e2e-link-4f1c9a7be2d0' }
  // base64url has no '+', '/' or '=', so the JSON can stand in the query without further escaping.
  await marnu(`marnu://import/provider?data=${Buffer.from(JSON.stringify(variables)).toString('base64url')}`)
  await app.page.getByRole('dialog').getByText('will be added as a new provider').waitFor()
  // A path that is missing has to fail in the command itself, with code 1 and this one line on
  // stderr.
  await expect(marnu('nowhere')).rejects.toMatchObject({ code: 1, stderr: 'nowhere does not exist.\n' })
})

test('the command starts an app that goes on without the terminal, and says why when it can not', async () => {
  const home = freshHome()
  const env = closedEnvironment(home)
  const marnu = (environment: Record<string, string>) =>
    run(path.resolve('scripts/open.mjs'), ['.'], { cwd: home, env: environment })
  const stderr = expect.stringContaining('there is no display')
  await expect(marnu({ ...env, DISPLAY: '' })).rejects.toMatchObject({ code: 1, stderr })
  // execFile settles once the process has ended and its output pipes are closed. An app that still
  // held those pipes would keep this line waiting.
  await marnu(env)
  // The script hands back no process, so the lock file is where the test learns whom to watch and
  // to end.
  const { pid } = JSON.parse(fs.readFileSync(path.join(home, 'data/instance.lock'), 'utf8'))
  const isRunning = () => fs.existsSync(`/proc/${pid}`)
  expect(isRunning()).toBe(true)
  process.kill(pid, 'SIGTERM')
  await until('the end of the app', async () => !isRunning())
})
