/*
 * Drives the real app through its window and checks plug-ins from installation to removal. The
 * agents talk to a scripted model server, whose rules match what the user said or what a tool
 * returned, so that a chain of rules becomes a chain of tool calls ending in a text the test can
 * wait for. The plug-ins under test are small sources written inline, apart from the GitHub one
 * that comes with the app. Where a test cares about leaks or about life after a switch of owner,
 * it looks past the window at the requests, the issues and the files in the data folder.
 */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { startCloud } from '../src/main/cloud/testing'
import { startServiceProxy } from '../src/main/foundation/network/serviceProxy.testing'
import { addProviderForAll, beginSession, installPi, openSessionWith } from './support/allAgents'
import { freshHome, startApp, until } from './support/app'
import { idle, openConversation, openSession, say } from './support/conversation'
import { drop } from './support/drop'
import { installGhost, packGhost } from './support/ghosts'
import { githubServer } from './support/githubServer'
import { pathWith } from './support/host'
import type { ScriptedRequest } from './support/modelRequests'
import { type Answer, modelServer, type Rule } from './support/modelServer'
import { toNextOwner } from './support/nextOwner'
import { signIn } from './support/signIn'
import { showRightSidebar } from './support/window'

// Five minutes for each test, since one test can hold several waits of up to a minute and start
// the app twice.
vi.setConfig({ testTimeout: 300_000 })

/**
 * The folder for screenshots. Without it none is taken, and the tests check the same things.
 */
const SHOTS = process.env.SHOTS
/**
 * Functions given to `page.evaluate` run inside the page, where `hostBridge` is a global. The cast
 * to this type is for the compiler alone.
 */
type Bridge = { readonly hostBridge: HostBridge }
/**
 * For waits that depend on a whole turn of an agent. Waits for plain changes of the window keep
 * Playwright's own limit.
 */
const SLOWLY = { timeout: 60_000 }

/**
 * Call it from within a running test, because `onTestFinished` needs one. The server is then
 * closed even when an expectation fails halfway.
 */
async function startModel(rules: readonly Rule[] = []) {
  const model = await modelServer(rules)
  onTestFinished(() => model.close())
  return model
}

/** A tool of the app, under the name that each agent gives it. */
const call = (tool: string, input: object) => {
  // The name is looked up when a request arrives, by its ending, because the prefix differs
  // between agents. For `ghost_call`, a listed `mcp__marnu__ghost_call` is found, and so is any
  // other name that ends that way; the first match wins. If the request lists none, the
  // `mcp__marnu__` form is used. The input is copied, so answers don't share one object.
  return ({ toolNames }: ScriptedRequest): Answer => ({
    toolCalls: [{ name: toolNames.find((name) => name.endsWith(tool)) ?? `mcp__marnu__${tool}`, input: { ...input } }],
  })
}

/**
 * Works only after the call that needs the token has been allowed, as that is what brings up this
 * form. `fill` waits until the form is there.
 */
async function giveToken(page: Page, token: string): Promise<void> {
  const setup = page.getByRole('group', { name: '“Marnu GitHub” needs something from you' })
  await setup.getByLabel('GitHub token').fill(token)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/plugin-setup.png` })
  await setup.getByRole('button', { name: 'Save' }).click()
}

/**
 * Leaves the window on the plug-in page, so a caller who wants to go on with a conversation must
 * open it again. `name` goes into a regular expression as it is and therefore must not contain
 * characters that are special there.
 */
async function removePlugin(page: Page, name: string): Promise<void> {
  await page.evaluate(() => {
    location.hash = '#/plugins'
  })
  await page
    .getByRole('main')
    .getByRole('button', { name: new RegExp(`^${name}`) })
    .click()
  await page.getByRole('button', { name: `More about “${name}”` }).click()
  await page.getByRole('menuitem', { name: 'Remove' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click()
  // Waiting for the notice matters: a caller may quit the app right afterwards, and the removal
  // must have been carried out by then.
  await page.getByText(`“${name}” is removed`).waitFor()
}

test('an agent finds the plug-in that came with the app, and calls it once the user agrees', async () => {
  // The question leads to `ghost_list`, whose result names the plug-in and leads to `list_tools`,
  // whose result names `create_issue` and leads to the closing text. `times: 1` keeps a later
  // result that names the plug-in again from starting the same call over.
  const model = await startModel([
    {
      toolResult: /Marnu GitHub/,
      times: 1,
      answer: call('ghost_call', { ghost_id: 'marnu-github', tool: 'list_tools', args: {} }),
    },
    { toolResult: /create_issue/, answer: { text: 'It knows issues.' } },
    { user: 'what can you do on GitHub', answer: call('ghost_list', {}) },
  ])
  const app = await startApp()
  const { page } = app
  await openSession(app, model)
  await say(page, 'what can you do on GitHub')
  // More than one button may begin with “Allow”, and Playwright refuses to click when a locator
  // matches several, hence `first`.
  await page
    .getByRole('button', { name: /^Allow/ })
    .first()
    .click(SLOWLY)
  await giveToken(page, 'a token')
  await page.getByText('It knows issues.').waitFor(SLOWLY)
  await idle(page)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/plugin.png` })
})

test('every agent writes issues by “Marnu GitHub”, whose token only the user and GitHub know', async () => {
  // A value that occurs nowhere else, so finding it in a request or a file can only mean that the
  // token got there.
  const TOKEN = 'github_pat_of-ada-1234567890'
  const github = await githubServer({ [TOKEN]: 'ada' })
  // Leads the app's calls for `api.github.com` to the local server. It takes effect through the
  // environment that the app is started with below.
  const services = await startServiceProxy({ 'api.github.com': github.serve })
  onTestFinished(async () => {
    await services.close()
    await github.close()
  })
  const issue = { owner: 'ada', repo: 'garden', title: 'The gate is stuck' }
  // The arguments are nested: `ghost_call` runs the plug-in's `call_tool`, which in turn gets the
  // name `create_issue` and the issue itself.
  const args = { name: 'create_issue', args: issue }
  // Success needs a result with an address such as `ada/garden/issues/1`. Any other result is
  // turned into a visible “It failed: …”, so a failing run shows its cause in the conversation and
  // in the screenshot.
  const model = await startModel([
    { toolResult: /ada\/garden\/issues\/\d/, answer: { text: 'It is reported.' } },
    { toolResult: /./, answer: ({ toolResults }) => ({ text: `It failed: ${toolResults.join()}` }) },
    { user: 'report the gate', answer: call('ghost_call', { ghost_id: 'marnu-github', tool: 'call_tool', args }) },
  ])
  const home = freshHome()
  installPi(home)
  // The folder of the codex program goes on the PATH, so that the app can start this agent like
  // the others.
  const env = { ...services.environment(home), PATH: pathWith(path.dirname(codexProgram)) }
  const app = await startApp({ home, env })
  const { page } = app
  const providerId = await addProviderForAll(page, model)
  const folder = path.join(home, 'project')
  fs.mkdirSync(folder)
  // All agents share one app, one provider and one folder. In the mode `ask` each of them has to
  // be allowed its call anew.
  for (const agentKind of AGENT_KINDS) {
    await beginSession(page, agentKind, folder, providerId, 'ask')
    await say(page, 'report the gate')
    const question = page.getByRole('region', { name: 'The agent is waiting for you' })
    await question.getByRole('button', { name: 'Allow', exact: true }).click(SLOWLY)
    // The token is asked for once and kept for the plug-in. Were a later agent asked again, nobody
    // would fill in the form and the wait for “It is reported.” would run out.
    if (agentKind === AGENT_KINDS[0]) {
      await giveToken(page, TOKEN)
    }
    await page.getByRole('log').getByText('It is reported.').waitFor(SLOWLY)
    // The card is drawn in an iframe, so its text can't be found from the page itself.
    const card = page.getByRole('log').getByRole('region', { name: 'Card of Marnu GitHub' })
    await card.frameLocator('iframe').getByText('The gate is stuck').waitFor()
    if (SHOTS) await page.screenshot({ path: `${SHOTS}/plugin-${agentKind}.png` })
  }
  // Exactly one issue for each agent: a call that was lost or carried out twice changes the
  // number.
  expect(github.issues).toHaveLength(AGENT_KINDS.length)
  // Covers all that the model server was sent, from each agent.
  expect(JSON.stringify(model.requests)).not.toContain(TOKEN)

  await removePlugin(page, 'Marnu GitHub')
  // The files are searched only once the app has ended, when it no longer writes to them.
  await app.quit()
  // The recursive listing gives folders too, and paths relative to `dataDir`. That is why each is
  // joined again and tested with `isFile` before it is read. Paths that begin with `browser` are
  // left out of the search.
  const files = fs.readdirSync(app.dataDir, { recursive: true, encoding: 'utf8' })
  const kept = files.filter((name) => !name.startsWith('browser') && fs.statSync(path.join(app.dataDir, name)).isFile())
  // `latin1` turns each byte into one character, so binary files can be searched for the token as
  // well. Comparing the list of names with an empty one makes a failure say which files hold it.
  expect(kept.filter((name) => fs.readFileSync(path.join(app.dataDir, name), 'latin1').includes(TOKEN))).toEqual([])

  // The same home again: the removal has to outlast the restart, and the plug-in that came with
  // the app can still be brought back.
  const { page: later } = await startApp({ home, env })
  await later.evaluate(() => {
    location.hash = '#/plugins'
  })
  await later.getByRole('button', { name: 'Bring back' }).click()
  await later.getByRole('switch', { name: 'Use “Marnu GitHub”' }).waitFor()
})

/** What an agent makes of the files that a new plug-in begins with. */
const WORDS = {
  'ghost.json': JSON.stringify({
    ...{ schemaVersion: 3, id: 'words', name: 'Words', version: '1.0.0', icon: 'assets/icon.png' },
    description: 'Keeps words that the user learns.',
    tools: [{ name: 'keep_word', description: 'Keeps a word.' }],
    node: { entry: 'node/worker.cjs', lifecycle: 'on-demand', protocol: 'json-rpc' },
    ...{ library: true, card: {}, panel: { html: 'panel.html', position: 'tab' } },
    skill: { items: [{ dir: 'skills/learn', name: 'learn-words', description: 'Use it to learn words.' }] },
  }),
  'skills/learn/SKILL.md': '---\nname: learn-words\ndescription: Use it to learn words.\n---\nAsk for each word twice.',
  'main.js': `marnu.onHostMessage(async ({ type, callId, args }) => {
    if (type !== 'tool-call') return
    const { result } = await marnu.node.request({ method: 'echo', params: { text: args.word }, callId })
    const stored = await marnu.send({ type: 'library-request', op: 'write', path: 'words.txt', content: result.text })
    await marnu.send({ type: 'tool-card', callId, html: '<p>Kept: <b>' + result.text + '</b></p>' })
    await marnu.send({ type: 'tool-result', callId, ok: stored.ok, result: { kept: result.text }, message: stored.message })
  })`,
  'panel.html': '<!doctype html><title>Words</title><h1>My words</h1><p></p><script src="panel.js"></script>',
  'panel.js': `marnu.library({ op: 'read', path: 'words.txt' }).then(({ content }) => {
    document.querySelector('p').textContent = content
  })`,
}

test('an agent makes a plug-in, which works once the user agrees to it, until he removes it', async () => {
  const dir = 'words'
  // The quotes around `END` keep the shell from expanding anything in the text, such as the `$` or
  // backquotes of a script. No text may contain a line that is just `END`.
  // `skills/learn/SKILL.md`, for instance, first makes `words/skills/learn` and then writes the
  // file there.
  const write = Object.entries(WORDS).map(([name, text]) => {
    const file = `${dir}/${name}`
    return `mkdir -p ${path.dirname(file)} && cat > ${file} <<'END'\n${text}\nEND`
  })
  // The last line prints the words that the rule for the next step waits for.
  const command = [...write, 'echo all written'].join('\n')
  // Used twice: right after the installation, where it must work, and after the removal, where it
  // must fail.
  const keep = call('ghost_call', { ghost_id: 'words', tool: 'keep_word', args: { word: 'Birne' } })
  // Each result leads to the next step: scaffold, write the files, pack, install, call. The
  // manifest in `WORDS` names an icon and `node/worker.cjs`, which `WORDS` itself doesn't contain;
  // they have to come from the scaffold, as does the `echo` method that `main.js` calls. So the
  // files are written over the scaffold and don't replace the folder.
  const model = await startModel([
    { toolResult: /assets\/icon\.png/, answer: { toolCalls: [{ name: 'Bash', input: { command } }] } },
    { toolResult: /all written/, answer: call('ghost_forge_pack', { dir }) },
    { toolResult: /marnuPath/, answer: call('ghost_forge_install', { dir }) },
    { toolResult: /can be called now/, answer: keep },
    { toolResult: /kept.*Birne/, answer: { text: 'It keeps words now.' } },
    { toolResult: /./, answer: ({ toolResults }) => ({ text: `It failed: ${toolResults.join()}` }) },
    {
      user: 'make a plug-in',
      answer: call('ghost_forge_scaffold', { dir, id: 'words', name: 'Words', template: 'node-json-rpc' }),
    },
    { user: 'keep another', answer: keep },
    { user: 'teach me', answer: { text: 'Say it twice.' } },
  ])
  const app = await startApp()
  const { page } = app
  const folder = await openSessionWith('claude-code', app, model)
  // Kept because removing the plug-in leads away from the conversation, which is needed once more
  // at the end.
  const session = await page.evaluate(() => location.hash)
  const log = page.getByRole('log')
  await say(page, 'make a plug-in')
  // This agent may do all else unasked.
  const question = page.getByRole('region', { name: 'The agent is waiting for you' })
  await question.getByText('Install the plug-in “Words” 1.0.0?').waitFor(SLOWLY)
  await question.getByText('Runs a program of its own').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/plugin-made.png` })
  await question.getByRole('button', { name: 'Allow', exact: true }).click()
  await log.getByText('It keeps words now.').waitFor(SLOWLY)
  // “Birne” has gone from the model to `main.js`, through the plug-in's own program and back, and
  // from there into the card.
  await log.getByRole('region', { name: 'Card of Words' }).frameLocator('iframe').getByText('Kept: Birne').waitFor()
  // The package is named after the id and version of the manifest and lies in the session's
  // folder, beside `words`.
  expect(fs.existsSync(path.join(folder, 'words-1.0.0.marnu'))).toBe(true)
  await idle(page)

  await showRightSidebar(page)
  await page.getByRole('button', { name: 'New tab' }).click()
  await page.getByRole('menuitem', { name: 'Words' }).click()
  // The panel reads `words.txt` from the library, where `main.js` wrote it during the call. Seeing
  // the word here shows that both work on the same library.
  await page.getByRole('tabpanel').frameLocator('iframe').getByText('Birne').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/plugin-panel.png` })

  await say(page, '/learn-words teach me')
  await log.getByText('Say it twice.').waitFor(SLOWLY)
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('Ask for each word twice.')
  await idle(page)

  await removePlugin(page, 'Words')
  await openConversation(page, session)
  await say(page, 'keep another')
  // The refusal matches none of the specific rules, so the last one for results repeats it as
  // text, with the error code in it.
  await log.getByText(/It failed: .*GHOST_NOT_FOUND/).waitFor(SLOWLY)
})

test('a plug-in lets agents work for it, and the user finds what they do', async () => {
  const home = freshHome()
  // What `main.js` asks for below has its counterpart here: a badge, storing media, an errand and
  // tasks.
  const abilities = { badge: true, marnu: { media: ['deposit'] }, agent: { errand: true, tasks: true } } as const
  // Installed into the home before the app starts, so no question about the installation comes up.
  // The script awaits each step in turn and answers the tool call last, which means that a step
  // that hangs also holds up the answer.
  await installGhost(
    home,
    { id: 'garden', name: 'Garden', tools: [{ name: 'tend', description: 'Tends the garden.' }], ...abilities },
    {
      'main.js': `marnu.onHostMessage(async ({ type, callId }) => {
        if (type !== 'tool-call') return
        const data = 'R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'
        const kept = await marnu.send({ type: 'marnu-request', action: 'deposit_media', data, mimeType: 'image/gif' })
        const picture = await fetch(kept.url)
        const { text } = await marnu.send({ type: 'errand-request', callId, prompt: 'count the trees' })
        const task = await marnu.send({ type: 'task-request', action: 'create', callId, prompt: 'water the trees' })
        await marnu.send({ type: 'badge-request', unread: true, summary: 'The trees get water' })
        const said = [text, task.ok, picture.headers.get('content-type')].join()
        const result = { said, tovra_image_url: kept.address }
        await marnu.send({ type: 'tool-result', callId, ok: true, result })
      })`,
    },
  )
  // `join()` puts commas between the three parts: the errand's text, whether the task was
  // accepted, and the type of the fetched picture. Only if all three went well does this give
  // `Seven trees.,true,image/gif`. The errand's prompt goes to this same server, which is where
  // “Seven trees.” comes from.
  const model = await startModel([
    { toolResult: 'Seven trees.,true,image/gif', answer: { text: 'It is tended.' } },
    { toolResult: /./, answer: ({ toolResults }) => ({ text: `It failed: ${toolResults.join()}` }) },
    { user: 'tend it', answer: call('ghost_call', { ghost_id: 'garden', tool: 'tend' }) },
    { user: 'count the trees', answer: { text: 'Seven trees.' } },
  ])
  const app = await startApp({ home })
  const { page } = app
  await openSessionWith('claude-code', app, model)
  await say(page, 'tend it')
  const question = page.getByRole('alertdialog', { name: 'Let Garden start tasks by itself?' })
  // The script waits for this decision before it sends its result, so “It is tended.” can't appear
  // until the user has agreed.
  await question.getByRole('button', { name: 'Allow', exact: true }).click(SLOWLY)
  await page.getByRole('log').getByText('It is tended.').waitFor(SLOWLY)
  await page.getByRole('log').getByRole('img', { name: 'Garden' }).waitFor()

  const sidebar = page.getByRole('navigation', { name: 'Sessions and navigation' })
  // The link carries “something new” in its name while the badge is unread. Once the news is
  // opened, the name must be exactly “Plug-ins” again.
  await sidebar.getByRole('link', { name: /^Plug-ins.*something new/ }).click()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/plugin-news.png` })
  await page.getByRole('button', { name: /The trees get water/ }).click()
  await sidebar.getByRole('link', { name: 'Plug-ins', exact: true }).waitFor()
  // `count` doesn't wait, so it comes after the wait for the changed link. The task stays out of
  // the list until the user asks for it further down.
  expect(await sidebar.getByText('water the trees').count()).toBe(0)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/plugin-tasks.png`, fullPage: true })
  const mayStart = page.getByRole('switch', { name: 'Start tasks by itself' })
  await mayStart.click()
  // The click returns before the change is sure to have happened; looking for the unchecked switch
  // waits for it.
  await page.getByRole('switch', { name: 'Start tasks by itself', checked: false }).waitFor()
  await page.getByRole('button', { name: 'Show all in the list' }).click()
  await sidebar.getByText('water the trees').waitFor()
})

test('a plug-in ends with the stay of its owner, in the middle of a call, and works again when he is back', async () => {
  const cloud = await startCloud()
  onTestFinished(() => cloud.close())
  const home = freshHome()
  const app = await startApp({ home, env: cloud.environment() })
  const { page } = app
  await signIn(page, cloud, 'ada@example.com')

  // Its program and its logic go on by themselves for as long as they can.
  const trace = path.join(home, 'trace')
  // `JSON.stringify` makes the path a valid string literal, even with backslashes or quotes in it.
  // The result is an expression that is placed into the worker's source.
  const append = `require('node:fs').appendFileSync(${JSON.stringify(trace)}, '.')`
  const manifest = {
    ...{ id: 'pulse', name: 'Pulse', tools: [{ name: 'measure', description: 'Measures the pulse.' }] },
    node: { entry: 'worker.cjs', lifecycle: 'resident', protocol: 'json-rpc' },
  } as const
  // The program writes from its start, twenty times a second, and the open stdin keeps it running.
  // The logic begins to write only when its tool is called, and never answers that call, so the
  // call is still open when the owner changes.
  const file = await packGhost(home, manifest, {
    'worker.cjs': `process.stdin.resume(); setInterval(() => ${append}, 50)`,
    'main.js': `marnu.onHostMessage(({ type }) => {
      if (type === 'tool-call') setInterval(() => marnu.kv.set({ time: Date.now() }), 50)
    })`,
  })
  await page.evaluate(() => {
    location.hash = '#/settings?tab=ghosts'
  })
  // The switch shows that the list has been loaded; only then is the file dropped on the window.
  await page.getByRole('switch', { name: 'Use “Marnu GitHub”' }).waitFor()
  await drop(page, { x: 700, y: 400 }, { files: [file] })
  await page.getByRole('dialog').getByRole('button', { name: 'Install' }).click()
  await page.getByText('“Pulse” is installed').waitFor()
  const owners = path.join(app.dataDir, 'owners')
  // Looked up anew each time, because the file doesn't exist before the logic has stored its first
  // value.
  const findValues = () =>
    fs.readdirSync(owners, { recursive: true, encoding: 'utf8' }).filter((name) => /ghost-kv.*pulse\.json$/.test(name))
  // The program's trace comes first, then the file of the logic's values, and `isAlive` keeps this
  // order.
  const signsOfLife = () =>
    [trace, ...findValues().map((name) => path.join(owners, name))].map((name) => fs.statSync(name).mtimeMs)
  // Both write every 50 ms, so a second without a new time means that they have stopped. A file
  // that appears in between has no earlier time and counts as alive. Before the logic's first
  // write the answer is `[true]`, which differs from `[true, true]`, so `measure` goes on waiting.
  const isAlive = async () => {
    const before = signsOfLife()
    await setTimeout(1000)
    const now = signsOfLife()
    return now.map((time, index) => time !== before[index])
  }

  const model = await startModel([
    { user: 'measure it', answer: call('ghost_call', { ghost_id: 'pulse', tool: 'measure' }) },
  ])
  const measure = async () => {
    await openSessionWith('claude-code', app, model)
    await say(page, 'measure it')
    await until('the program and the logic', async () => isDeepStrictEqual(await isAlive(), [true, true]), 60_000)
  }
  const listed = () =>
    page.evaluate(async () =>
      (await (globalThis as unknown as Bridge).hostBridge.ghosts.list()).map(({ manifest }) => manifest.name),
    )
  await measure()
  await toNextOwner(page, () => page.evaluate(() => (globalThis as unknown as Bridge).hostBridge.account.workLocally()))
  // The files are still there, hence two entries, but neither may change any more.
  expect(await isAlive()).toEqual([false, false])
  expect(await listed()).not.toContain('Pulse')

  await toNextOwner(page, () =>
    page.evaluate(async () => {
      const { account } = (globalThis as unknown as Bridge).hostBridge
      // Only one account has signed in to this fresh home, so the first saved one is the owner
      // from before.
      const [ada] = (await account.listSaved()).accounts
      await account.switchTo(ada?.accountKey ?? '')
    }),
  )
  expect(await listed()).toContain('Pulse')
  // A new call is needed, since the logic starts its timer only when the tool is called.
  await measure()
})
