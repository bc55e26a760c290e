/*
 * Checks that an outdated answer about the account's computers can't overwrite a newer one. The
 * fake line holds back each answer until the test releases it, so the order of arrival is under
 * control.
 */
import { expect, test } from 'vitest'
import { until } from '../../../../e2e/support/app'
import { type ComputerLine, createOtherComputers } from './otherComputers'

const silent = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }
const device = { deviceId: 'tower', name: 'Tower', platform: 'linux', remoteControlEnabled: true, controlEnabled: true }

test.each(['a computer has come back', 'there is another owner'])(
  'what was asked before %s counts for nothing',
  async (what) => {
    let online = false
    let tellPresence: Parameters<ComputerLine['onPresence']>[0] = () => {}
    const answers: (() => void)[] = []
    const line = {
      listDevices() {
        // The state is copied when the question is asked, so the first answer says offline even if
        // it arrives after the computer is back.
        const devices = [{ ...device, online }]
        return new Promise((resolve) => answers.push(() => resolve(devices)))
      },
      askForProviders: async () => ({ providers: [] }),
      onPresence(listener: typeof tellPresence) {
        tellPresence = listener
      },
    } as never
    const computers = createOtherComputers({
      ...{ openLine: async () => line, onChange() {}, onBack() {}, now: Date.now, log: silent },
    })
    const early = computers.list(false)
    // By then the presence listener is registered too, as that happens before the devices are
    // asked for.
    await until('the first question', async () => answers.length === 1)
    online = true
    if (what.startsWith('a computer')) tellPresence('tower', true)
    else computers.forget()
    const late = computers.list(false)
    await until('the second question', async () => answers.length === 2)
    // Newest first, so the outdated answer arrives last, where it could do harm.
    for (const answer of answers.toReversed()) {
      answer()
      // Lets the promises that hang on this answer settle before the next one.
      await new Promise(setImmediate)
    }
    expect([(await early)[0]?.away, (await late)[0]?.away]).toEqual([undefined, undefined])
    expect(await late).toHaveLength(1)
  },
)
