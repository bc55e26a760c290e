/*
 * Lets a scripted agent fill in a form in another program through the computer tools, and checks
 * that the user's own typing stays untouched meanwhile. The model's replies are a queue of steps:
 * each request takes the next one, and the early steps pick ids out of the tool results that the
 * later steps send back. The test itself plays the user, who names the window, allows the tools
 * and goes on writing. A second test covers the settings and the switch that takes the tools away.
 */
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { closedEnvironment, freshHome, startApp } from './support/app'
import { openSession } from './support/conversation'
import { hasDesktopPrograms, startDesktop } from './support/desktopPrograms'
import type { ScriptedRequest } from './support/modelRequests'
import { modelServer } from './support/modelServer'

const driver = path.join(import.meta.dirname, 'support/desktopDriver.mjs')
const tool = (name: string, input: object) => ({ name: `mcp__marnu_computer__${name}`, input: { ...input } })

test.skipIf(!hasDesktopPrograms)(
  'an agent fills in the form of another program, while the user types elsewhere and allows it',
  async () => {
    const home = freshHome()
    const desktop = await startDesktop(home, closedEnvironment(home).DISPLAY ?? '')
    const written = desktop.openForm('Address', ['Street', 'Town'])
    // Zero until the first tool result fills it in. The later steps and the last check read the
    // same object.
    const window = { pid: 0, window_id: 0 }
    // From `"pid":4711` it takes 4711; a name that isn't in the text gives NaN.
    const numberIn = (text: string, name: string) => Number(new RegExp(`"${name}":(\\d+)`).exec(text)?.[1])
    const rows: string[] = []
    // Rows in the snapshot of the window, where the town comes before the street although the form
    // was opened with the street first.
    const [town, street, ok] = [0, 1, 3]
    const act = (name: string, row: number, more: object = {}) => ({
      toolCalls: [tool(name, { ...window, element_token: rows[row], ...more })],
    })
    const resultOf = ({ toolResults }: ScriptedRequest) => toolResults.at(-1) ?? ''
    // Functions rather than finished replies, because the ids and row tokens exist only once the
    // earlier results are in.
    const steps = [
      () => ({ toolCalls: [tool('list_windows', { app: 'zenity' })] }),
      (request: ScriptedRequest) => {
        window.pid = numberIn(resultOf(request), 'pid')
        window.window_id = numberIn(resultOf(request), 'window_id')
        return { toolCalls: [tool('get_window_state', window)] }
      },
      (request: ScriptedRequest) => {
        const snapshot = /"snapshot_id":"(\w+)"/.exec(resultOf(request))?.[1]
        // A token is the snapshot and the row: snapshot `s1` and row 3 give `s1:3`.
        for (const row of [town, street, 2, ok]) rows[row] = `${snapshot}:${row}`
        return act('type_text', street, { text: 'Müllerstraße 5' })
      },
      () => act('type_text', town, { text: 'Köln' }),
      () => act('click', ok),
      () => ({ text: 'The form is sent.' }),
    ]
    // Both script entries share this queue, so the order of the requests decides, not their text.
    // Once it is empty, further requests get a plain `ok`.
    const answer = (request: ScriptedRequest) => steps.shift()?.(request) ?? { text: 'ok' }
    const model = await modelServer([
      { user: 'fill in', answer },
      { toolResult: /./, answer },
    ])
    const app = await startApp({ home, env: { ...desktop.env, TOVRA_CUA_DRIVER_PATH: driver } })
    const { page } = app
    await openSession(app, model)
    // A window that is open can be named.
    const composer = page.getByRole('textbox', { name: /message|reply/i }).first()
    await composer.click()
    await page.keyboard.type('fill in @addr')
    await page.getByRole('option', { name: /Address\s*Zenity/ }).click()
    await page.keyboard.press('Enter')

    const own = 'what I write meanwhile stays mine, to the last letter'
    // Two questions for three actions: the permission lasts for the session, so the second
    // `type_text` has to run without asking.
    for (const name of ['computer_type_text', 'computer_click']) {
      const question = page.getByRole('group', { name: `Use ${name}?` })
      await question.getByText('"program": "Zenity"').waitFor({ timeout: 60_000 })
      await question.getByRole('button', { name: /in this session/ }).click()
      if (name === 'computer_type_text') {
        await composer.click()
        // At 20 ms a key, the 53 letters take a good second, in which the agent may act in the
        // other window.
        await page.keyboard.type(own, { delay: 20 })
      }
    }
    expect(await written).toBe('Müllerstraße 5|Köln')
    await page.getByRole('log').getByText('The form is sent.').waitFor()
    expect(await composer.textContent()).toBe(own)
    // Naming the window must have given the model the same ids that the tools reported later.
    expect(JSON.stringify(model.requests[0]?.userText)).toMatch(
      new RegExp(`desktop window .*Address.*pid: ${window.pid}, window_id: ${window.window_id}`),
    )
    desktop.stop()
    await model.close()
  },
  180_000,
)

test('the settings say what is missing, and an agent gets none of these tools once they are switched off', async () => {
  const home = freshHome()
  const { page } = await startApp({ home, env: { TOVRA_CUA_DRIVER_PATH: driver } })
  await page.evaluate(() => {
    location.hash = '#/settings?tab=computer-use'
  })
  await page.getByText('Version 0.37.0').waitFor()
  // The display of the tests has no bus on which programs tell what their windows hold.
  await page.getByText(/Install the package at-spi2-core/).waitFor()
  // Only takes a picture when a folder for it is set; no check depends on it.
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/computer-use.png` })
  await page.getByRole('switch', { name: 'Let agents use other programs' }).click()
  const groups = () =>
    page.evaluate(async () => {
      const { toolGroups } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      return toolGroups.list('/work/any')
    })
  // Polled, as the switch may take a moment to reach the list of tools.
  await expect.poll(groups).not.toContain('computer')
})
