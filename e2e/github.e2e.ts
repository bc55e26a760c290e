/*
 * Follows a user who connects GitHub, first with a token and then through GitHub's own program,
 * and sees how a session's pull request stands. A local server plays GitHub, and small shell
 * scripts in the home's `bin` take the place of `xdg-open` and `gh`. The test changes the pull
 * request on the server and checks what the app shows. The second start uses the same home, so it
 * begins with the token saved in the first, which must be removed before the other way of signing
 * in.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { freshHome, startApp, until } from './support/app'
import { idle, openSession, say } from './support/conversation'
import { githubServer } from './support/githubServer'
import { pathWith } from './support/host'
import { modelServer } from './support/modelServer'

/**
 * The script has to be executable, hence the mode, and a later call with the same name replaces
 * its content.
 */
function program(home: string, name: string, script: string): void {
  fs.mkdirSync(path.join(home, 'bin'), { recursive: true })
  fs.writeFileSync(path.join(home, 'bin', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
}

async function openSettings(page: Page): Promise<void> {
  await page.getByRole('link', { name: 'Settings' }).click()
  await page.getByRole('tab', { name: 'Projects' }).click()
  await page.getByRole('button', { name: 'GitHub', exact: true }).click()
}

test('the user connects GitHub and sees how the pull requests of a session stand', async () => {
  const home = freshHome()
  const github = await githubServer({ 'own-token': 'ada', 'program-token': 'ada-at-work' })
  // The key is in lower case while the agent writes `Acme`, so the app has to bring both to one
  // form to find the pull request.
  github.pulls.set('acme/garden/7', { title: 'Water the plants', state: 'open', checks: 'FAILURE', unresolved: 2 })
  fs.writeFileSync(path.join(home, 'data/github-settings.json'), JSON.stringify({ apiUrl: github.url }))
  // Instead of opening a browser, it appends each address as a line to a file, which the test can
  // count.
  program(home, 'xdg-open', `echo "$1" >> ${home}/opened`)
  const env = { PATH: pathWith(`${home}/bin`) }
  const model = await modelServer([
    { user: /./, answer: { text: 'I have opened https://github.com/Acme/garden/pull/7 for it.' } },
  ])
  const app = await startApp({ home, env })
  const { page } = app
  await openSession(app, model)
  await say(page, 'water them')
  await idle(page)
  const session = page.getByRole('treeitem', { name: 'water them' })
  // It is named before anybody is connected.
  await page
    .getByRole('banner')
    .getByRole('button', { name: /garden #7 · State unknown/ })
    .waitFor()
  // Without a token the app knows the pull request from the agent's text alone and must not ask
  // GitHub about it.
  expect(github.requests).toEqual([])

  await openSettings(page)
  await page.getByText('Not connected').waitFor()
  const token = page.getByRole('textbox', { name: 'Token' })
  // A wrong token must be refused with a message and leave the field usable for the right one.
  await token.fill('wrong-token')
  await page.getByRole('button', { name: 'Connect', exact: true }).click()
  await page
    .getByRole('alert')
    .getByText(/know this token/)
    .waitFor()
  await token.fill('own-token')
  await page.keyboard.press('Enter')
  await page.getByText('Connected as ada', { exact: true }).waitFor()
  await page.getByRole('button', { name: 'Back' }).click()

  const link = page.getByRole('banner').getByRole('button', {
    name: 'garden #7 · Water the plants · Open · Checks failed · Open remarks: 2',
  })
  await link.click()
  await session.getByRole('button', { name: /garden #7 · Water the plants/ }).click()
  // Gives false as long as nothing has been opened, since the file comes into being with the first
  // address.
  const opened = () => fs.existsSync(`${home}/opened`) && fs.readFileSync(`${home}/opened`, 'utf8')
  const address = 'https://github.com/acme/garden/pull/7\n'
  // Two lines, one for the button in the banner and one for the button in the session list. Both
  // give the address in lower case.
  await until('the browser to open', async () => opened() === address + address)
  // Changed on the server towards the end of the first start; the second has to show it as merged.
  github.pulls.set('acme/garden/7', { title: 'Water the plants', state: 'closed', merged: true })

  await app.quit()
  // The token is nowhere in the clear.
  const files = fs.readdirSync(app.dataDir, { recursive: true, encoding: 'utf8' })
  // Latin-1 turns every byte into a character, so a token would be found inside binary files too.
  // The browser's own folder is left out.
  const texts = files
    .filter((name) => !name.startsWith('browser') && fs.statSync(path.join(app.dataDir, name)).isFile())
    .map((name) => fs.readFileSync(path.join(app.dataDir, name), 'latin1'))
  expect(texts.some((text) => text.includes('own-token'))).toBe(false)

  // Later the user signs in with GitHub's own program, which waits for him to type its code into the browser.
  const host = new URL(github.url).host
  // Both commands depend on the file `confirmed`. Until it exists, `auth token` prints nothing,
  // and `auth login` shows its code and then looks again every 0.1 seconds.
  program(
    home,
    'gh',
    `case "$*" in
      "auth token --hostname ${host}") test -e ${home}/confirmed && echo program-token;;
      "auth login --hostname ${host} --git-protocol https --web")
        echo "! First copy your one-time code: 0A1B-2C3D" >&2
        echo "Open this URL to continue in your web browser: https://${host}/login/device" >&2
        until test -e ${home}/confirmed; do sleep 0.1; done;;
    esac`,
  )
  const { page: later } = await startApp({ home, env })
  await openSettings(later)
  // The token of the first start is still in use, and it has to go before the sign-in with the
  // program is offered.
  await later.getByRole('button', { name: 'Remove token' }).click()
  await later.getByText('Not connected').waitFor()
  await later.getByRole('button', { name: 'Sign in', exact: true }).click()
  await later.getByText('0A1B-2C3D').waitFor()
  // Stands for the user's confirmation in the browser: it ends the waiting login and lets `auth
  // token` print its token.
  fs.writeFileSync(path.join(home, 'confirmed'), '')
  await later.getByText('Connected as ada-at-work').waitFor()
  await later.getByRole('button', { name: 'Back' }).click()
  await later
    .getByRole('banner')
    .getByRole('button', { name: /garden #7 · Water the plants · Merged/ })
    .waitFor()
  // The latest request must carry the program's token, which shows that the removed one is no
  // longer used.
  expect(github.requests.at(-1)?.token).toBe('program-token')
  await Promise.all([model.close(), github.close()])
})
