/*
 * Checks how a request for a session on another computer is repeated while the line is down, and
 * how it ends. The helper starts one request and gives the test control over the wait between
 * attempts; the snapshot lists the ids that are waiting.
 */
import { expect, test } from 'vitest'
import { BeginsElsewhere } from './BeginsElsewhere'

const offline = new Error('[DEVICE_LINK_DEVICE_OFFLINE] gone')

function begin() {
  let comeBack = () => {}
  const begins = new BeginsElsewhere({
    untilBack: (_, givenUp) =>
      new Promise((resolve) => {
        comeBack = resolve
        // Giving up resolves the wait instead of rejecting it; insist then sees the aborted signal
        // and throws the last line failure.
        givenUp.addEventListener('abort', () => resolve())
      }),
  })
  let asked = 0
  // Two line failures are retried, while the third error is the computer's own answer and ends the
  // loop.
  const answers = [offline, offline, new Error('[NOT_FOUND] no such folder')]
  const ask = async () => {
    throw answers[asked++] ?? offline
  }
  const settled = () => new Promise((resolve) => setTimeout(resolve))
  const made = begins.insist('s1', ask).catch(String)
  return { begins, made, settled, comeBack: () => comeBack(), asked: () => asked }
}

test('what the line has kept from the other computer is asked again, until that has answered', async () => {
  const { begins, made, settled, comeBack, asked } = begin()
  await settled()
  expect([asked(), ...begins.getSnapshot()]).toEqual([1, 's1'])
  comeBack()
  await settled()
  comeBack()
  expect(await made).toContain('NOT_FOUND')
  expect([asked(), ...begins.getSnapshot()]).toEqual([3])
})

test('nothing is asked any more once the user has taken it back', async () => {
  const { begins, made, settled, asked } = begin()
  await settled()
  begins.takeBack('s1')
  expect(await made).toContain('OFFLINE')
  expect([asked(), ...begins.getSnapshot()]).toEqual([1])
})
