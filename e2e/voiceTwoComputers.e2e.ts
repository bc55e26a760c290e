/*
 * Saves a word in the dictionary of one app, waits for it in the other, removes it there and waits
 * until the first has lost it too. Both apps are linked through the same local cloud, and the
 * dictionary is reached through the bridge in each page, not through the settings.
 */
import type { HostBridge } from '@marnu/maker-shared/channels'
import { onTestFinished, test } from 'vitest'
import { startCloud } from '../src/main/cloud/testing'
import { speechServer } from '../src/main/voice/testing/speechServer'
import { until } from './support/app'
import { linkedApps } from './support/linkedApps'
import { listenWith } from './support/speaking'

test('a name that one computer knows is known to the other one, and what is removed there goes here', async () => {
  const [cloud, speech] = await Promise.all([startCloud(), speechServer()])
  // Runs after a failed test as well, so both servers are closed either way.
  onTestFinished(async () => void (await Promise.all([cloud.close(), speech.close()])))
  const [one, other] = await linkedApps(cloud, 2)
  if (!one || !other) throw new Error('both apps are needed')
  await listenWith(one.page, speech)
  await listenWith(other.page, speech)
  // The name is handed over as an argument, because the function runs in the page and can't see
  // variables of the test. The term itself is compared, not its aliases.
  const knows = ({ page }: typeof one, name: string) =>
    page.evaluate(async (text) => {
      const { voiceInput } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      return (await voiceInput.dictionary.get()).entries.some((entry) => entry.text === text)
    }, name)
  await one.page.evaluate(async () => {
    const { voiceInput } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    await voiceInput.dictionary.save({ id: null, text: 'Pelim', aliases: ['pay limb'] })
  })
  // Without this wait the removal could run before the other app has the name, and the last check
  // would prove nothing.
  await until('the name there', () => knows(other, 'Pelim'))
  await other.page.evaluate(async () => {
    const { voiceInput } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    await voiceInput.dictionary.remove(['Pelim'])
  })
  await until('no name here', async () => !(await knows(one, 'Pelim')))
}, 100_000)
