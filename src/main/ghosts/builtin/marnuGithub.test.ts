import fs from 'node:fs'
import path from 'node:path'
import vm from 'node:vm'
import { afterEach, expect, test } from 'vitest'
import { type GithubServer, githubServer } from '../../../../e2e/support/githubServer'
import { findGhostLocale, localizeGhostManifest } from '../manifest/locales'
import { openGhostFolder } from '../packages'

const folder = path.resolve('resources/ghosts/marnu-github')

let github: GithubServer | undefined
afterEach(async () => github?.close())

/** The plug-in's logic beside a stand-in for the app, which puts the token into its requests. */
async function start(token = 'key') {
  const server = await githubServer({ key: 'ada' })
  github = server
  const cards: string[] = []
  const waiting = new Map<string, (message: unknown) => void>()
  // Does nothing until main.js registers its handler, so a script that never registers leaves a
  // call unanswered and the test runs into its time limit.
  let hear: (message: object) => unknown = () => {}
  const marnu = {
    onHostMessage: (handler: typeof hear) => {
      hear = handler
    },
    async send(message: Record<string, string> & { headers: Record<string, string> }) {
      if (message.type === 'tool-card') cards.push(message.html ?? '')
      if (message.type === 'tool-result') waiting.get(message.callId ?? '')?.(message)
      if (message.type !== 'network-request') return { ok: true }
      const { url = '', method = 'GET', headers, body } = message
      // The script only ever holds the placeholder; the token takes its place here, on the way
      // out. A request without the header is sent with an empty one.
      const authorization = headers.authorization?.replace('{{secret:github_token}}', token) ?? ''
      const answer = await fetch(url.replace('https://api.github.com', server.url), {
        ...{ method, headers: { ...headers, authorization } },
        ...(body && { body }),
      })
      return { ok: true, status: answer.status, headers: {}, body: await answer.text() }
    },
  }
  // Beside the language's own built-ins the script sees just these two globals. A direct fetch or
  // setTimeout in main.js would throw a ReferenceError, so its requests have to go through
  // marnu.send.
  vm.runInNewContext(fs.readFileSync(path.join(folder, 'main.js'), 'utf8'), { marnu, URLSearchParams })
  let count = 0
  const call = (name: string, args: object = {}) =>
    new Promise<unknown>((resolve) => {
      const callId = String(count++)
      // The resolver is stored before the handler runs, since an answer sent at once would
      // otherwise find nobody waiting.
      waiting.set(callId, resolve)
      void hear({ type: 'tool-call', callId, tool: 'call_tool', args: { name, args } })
    })
  return { call, cards, issues: server.issues }
}

test('finds and writes issues as the user, and shows the way to them', async () => {
  const { call, cards, issues } = await start()
  expect(await call('get_current_user')).toMatchObject({ ok: true, result: { data: { login: 'ada' } } })

  const issue = { owner: 'acme', repo: 'garden', title: 'Gate <b>stuck</b>', labels: ['bug'] }
  const written = { number: 1, html_url: 'https://github.com/acme/garden/issues/1', labels_left_out: ['bug'] }
  expect(await call('create_issue', issue)).toMatchObject({ ok: true, result: { data: written } })
  expect(cards[0]).toContain('data-ghost-link="https://github.com/acme/garden/issues/1"')
  // The title was given with <b> in it, so finding the tag in the card would mean that it went in
  // unescaped.
  expect(cards[0]).not.toContain('<b>')

  // Pushed straight into the server's list behind the issue created above, which is why it is
  // found as number 2.
  issues.push({ repository: 'acme/garden', title: 'Oil the gate', author: 'bob', isPullRequest: true })
  const found = async (q: string) => {
    const answer = (await call('search_issues_and_prs', { q })) as { result: { data: { items: { number: number }[] } } }
    return answer.result.data.items.map(({ number }) => number)
  }
  // "gate" finds both "Gate <b>stuck</b>" and "Oil the gate", so case must not matter. The next
  // query leaves out number 2 twice over: it is a pull request, and it is bob's.
  expect(await found('repo:acme/garden gate')).toEqual([1, 2])
  expect(await found('is:issue author:@me')).toEqual([1])
})

// Only "key" is known to the server, so the first case fails at the token; the other three have a
// good token and fail because of what they ask.
test.each([
  ['unknown', 'get_current_user', {}, 'refuses the token'],
  ['key', 'create_issue', { owner: '..', repo: 'x', title: 'x' }, 'no name on GitHub'],
  ['key', 'search_issues_and_prs', {}, '"q" is missing'],
  ['key', 'delete_repository', {}, 'There is no operation'],
])('with the token "%s" it refuses %s %j: %s', async (token, name, args, message) => {
  const { call } = await start(token)
  expect(await call(name, args)).toMatchObject({ ok: false, message: expect.stringContaining(message) })
})

test.each(['ja', 'ko', 'zh-CN', 'zh-TW'])('it can be installed, and speaks %s', async (language) => {
  const { manifest, locales } = await openGhostFolder(folder)
  const locale = locales[findGhostLocale(manifest.locales, language) ?? '']
  const told = localizeGhostManifest(manifest, locale)
  const textsOf = ({ description, network, tools = [], recommendations = [] }: typeof manifest) => [
    description,
    network?.secrets?.[0]?.hint,
    ...tools.map((tool) => tool.description),
    ...recommendations.flatMap(Object.values),
  ]
  const english = textsOf(manifest)
  // Any text that is the same in both lists was left untranslated. A hint missing from both would
  // show up here too, as undefined.
  expect(textsOf(told).filter((text) => english.includes(text))).toEqual([])
  expect(told.tools?.[1]?.parameters).toMatchObject({ properties: { name: { enum: expect.any(Array) } } })
})
