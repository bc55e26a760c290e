/*
 * Checks that a topic which is released and wanted again at once ends up on the device's list. The
 * fake device holds each request until settle lets it answer, so the test chooses what is still
 * under way when the second wish comes.
 */
import { expect, test } from 'vitest'
import { FakeClock } from '../../engine/testing/fakeClock'
import { silentLogger } from '../../sessions/records.testing'
import { createRemoteTopics } from './remoteTopics'

test.each(['has heard that it is left', 'could not be asked'])(
  'a session that is left and looked at again at once is told of, though the device %s',
  async (outcome) => {
    let told: readonly string[] = []
    const asked: (() => void)[] = []
    const topics = createRemoteTopics({
      follow: (_, wanted) =>
        new Promise((resolve, reject) => {
          asked.push(() => {
            // The list is taken even if the answer then fails: the device has stopped telling, and
            // the asking side can't know.
            told = wanted
            if (wanted.length || outcome.startsWith('has')) resolve({ begun: wanted })
            else reject(new Error('no answer'))
          })
        }),
      onReadAnew: () => {},
      clock: new FakeClock(),
      log: silentLogger,
    })
    const settle = async () => {
      for (let answer = asked.shift(); answer; answer = asked.shift()) {
        answer()
        await new Promise(setImmediate)
      }
    }
    void topics.want('desktop', ['session:a'])
    await settle()
    topics.release('desktop', ['session:a'])
    if (outcome.startsWith('could')) await settle()
    void topics.want('desktop', ['session:a'])
    await settle()
    expect(told).toEqual(['session:a'])
  },
)
