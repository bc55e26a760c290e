/*
 * Checks what the app tells the desktop while the user looks elsewhere, by playing the desktop's
 * side on a test bus. The app is started with the address of that bus, and a played notification
 * service writes each Notify call into a shared list that the tests compare with what the user
 * should hear. The bus serves all tests, while the list is emptied before each of them. The last
 * test listens for the launcher's count instead, and needs neither focus nor a minimised window.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { dictionary } from '../src/shell/desktop/busValues'
import { startTestBus, type TestBus } from '../src/shell/desktop/desktop.testing'
import { beginSession } from './support/allAgents'
import { startApp, until } from './support/app'
import { bash, idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

const place = { path: '/org/freedesktop/Notifications', interface: 'org.freedesktop.Notifications' }

let bus: TestBus
let desktop: Awaited<ReturnType<TestBus['play']>>
/**
 * Entries read "summary: body", such as "Marnu · Another: Waiting for you".
 */
const shown: string[] = []
beforeAll(async () => {
  bus = await startTestBus()
  desktop = await bus.play(place.interface, place.path, (_interface, member, body) => {
    // This reply suits GetCapabilities: it tells the app that notifications can carry actions,
    // without which a click could not lead back.
    if (member !== 'Notify') return { signature: 'as', body: [['actions']] }
    // In the arguments of Notify, 3 is the summary and 4 the body. The new length of the list
    // serves as the id of the notification, so the first one gets 1, and never 0, which the
    // standard rules out.
    return { signature: 'u', body: [shown.push(`${body[3]}: ${body[4]}`)] }
  })
})
beforeEach(() => {
  // Emptied in place, since the played service keeps pushing to this very array. It also makes the
  // ids start at 1 again.
  shown.length = 0
})
afterAll(() => bus.stop())

// A display without a window manager tells of focus and minimised windows only sometimes, and more rarely on a busy
// computer. The unit tests of the notifications need no display.
const isReliable = !process.env.CI

test.runIf(isReliable)(
  'who left the window hears that the agent waits and is done, and a click leads back',
  async () => {
    const model = await modelServer([
      { user: 'hello', answer: { text: 'Hello.' } },
      bash('Make a note', 'echo noted > note.txt'),
      { toolResult: /./, answer: { text: 'The turn is over.' } },
    ])
    const app = await startApp({ env: { DBUS_SESSION_BUS_ADDRESS: bus.address } })
    const { page } = app
    await openSession(app, model)
    const address = page.url()
    await say(page, 'hello')
    await page.getByText('Hello.').waitFor()
    await idle(page)
    // That nothing comes can't be waited for, so a wrong notification gets two seconds to arrive.
    await page.waitForTimeout(2000)
    expect(shown).toEqual([])

    await say(page, 'Make a note')
    await page.evaluate(() => {
      location.hash = '#/cc-agent/new'
      // A page that tests drive always believes that it has the focus.
      document.hasFocus = () => false
      // Replacing hasFocus notifies nobody. The event makes listeners notice that the focus is
      // gone.
      dispatchEvent(new Event('blur'))
    })
    const session = await page.context().newCDPSession(page)
    const { windowId } = await session.send('Browser.getWindowForTarget')
    // Minimised for real, so that the check for "normal" further down proves that the click
    // brought the window back.
    await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } })
    await until('the question', async () => shown[0])
    expect(shown).toEqual([expect.stringMatching(/^Marnu · .+: Waiting for you$/)])

    // The id 1 is the one handed out for the first Notify of this test, and "default" is the
    // action that stands for a click on the notification itself.
    desktop.emit({ ...place, member: 'ActionInvoked', signature: 'us', body: [1, 'default'] })
    await until('the session', async () => page.url() === address)
    const { bounds } = await session.send('Browser.getWindowForTarget')
    expect(bounds.windowState).toBe('normal')
    await page.getByRole('button', { name: 'Allow', exact: true }).click()
    await until('the end', async () => shown[1])
    // Compares the whole list, so a repeated or additional notification fails the test as well.
    expect(shown).toEqual([expect.anything(), expect.stringMatching(/^Marnu · .+: Finished$/)])
    await model.close()
  },
)

test.runIf(isReliable)('who looks at the settings hears that an agent waits, which nothing shows there', async () => {
  // Holds back the answer to "Another" until the user has gone to the settings. Otherwise the
  // question could come up while its session is still in view.
  let isAway = false
  const another = bash('Another', 'echo more > note.txt')
  const model = await modelServer([
    bash('Make a note', 'echo noted > note.txt'),
    { ...another, answer: { ...another.answer, until: () => isAway } },
  ])
  const app = await startApp({ env: { DBUS_SESSION_BUS_ADDRESS: bus.address } })
  const { page } = app
  const folder = await openSession(app, model)
  await say(page, 'Make a note')
  await page.getByText('Run this command?').waitFor()
  await beginSession(page, 'claude-code', folder, 'scripted', 'ask')
  await page.waitForTimeout(2000)
  // The question of the first session is still open here, yet moving on to a second session must
  // not announce it.
  expect(shown).toEqual([])
  await say(page, 'Another')
  await page.evaluate(() => {
    location.hash = '#/settings'
  })
  await page.getByPlaceholder('Search settings').waitFor()
  await page.waitForTimeout(500)
  isAway = true
  await until('the question', async () => shown[0])
  // One entry and no more: the older question of "Make a note" is not announced belatedly.
  expect(shown).toEqual(['Marnu · Another: Waiting for you'])
  await model.close()
})

test('the icon of the app in the dock tells how many sessions want the user', async () => {
  const counts: number[] = []
  const dock = await bus.play('com.example.Dock', '/', () => null)
  // The signal carries the app's address first and its properties second, and the count is read
  // from the latter.
  dock.listen({ interface: 'com.canonical.Unity.LauncherEntry', member: 'Update' }, ([, values]) =>
    counts.push(Number(dictionary(values).get('count'))),
  )
  const model = await modelServer([
    bash('Make a note', 'echo noted > note.txt'),
    { toolResult: /./, answer: { text: 'The turn is over.' } },
  ])
  const app = await startApp({ env: { DBUS_SESSION_BUS_ADDRESS: bus.address } })
  const { page } = app
  await openSession(app, model)
  await say(page, 'Make a note')
  // Several updates may come, so the newest one counts. Before the first, at(-1) is undefined and
  // the wait goes on.
  await until('the question to count', async () => counts.at(-1) === 1)
  await page.getByRole('button', { name: 'Allow', exact: true }).click()
  await page.getByText('The turn is over.').waitFor()
  // Waiting for 1 earlier matters here: without it, a 0 sent at the start would pass for the count
  // going back.
  await until('the icon to be as before', async () => counts.at(-1) === 0)
  await model.close()
})
