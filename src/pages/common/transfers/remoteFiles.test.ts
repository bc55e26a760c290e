/*
 * Checks how files move between this computer and the one a session belongs to, with a mocked host
 * whose answers each test sets itself. The mocks are registered before the dynamic imports, since
 * the tested modules take the host and the texts from them. The tests go through the choice of
 * attachments to send, the text for each kind of failure, and a slow fetch that is cancelled from
 * its notice.
 */
import { IpcError } from '@marnu/maker-shared/ipcErrors'
import { expect, test, vi } from 'vitest'

const deviceFiles = {
  attach: vi.fn(),
  fetch: vi.fn(),
  save: vi.fn(),
  cancel: vi.fn(async () => {}),
  onProgress: () => () => {},
}
/**
 * Only the session 'far' has another computer; 'near' yields undefined, which the transfers take
 * as this one.
 */
const sessionPlaces = { deviceOf: (sessionId: string) => (sessionId === 'far' ? 'pc-1' : undefined) }
vi.mock('../../host', () => ({ hostBridge: { deviceFiles }, sessionPlaces }))
vi.stubGlobal('BroadcastChannel', class extends EventTarget {})
// Keys come back as they are, so the tests compare text keys and error codes instead of wording.
vi.mock('../../texts', () => ({
  currentLocale: () => 'en',
  translate: (key: string) => key,
  describeFailure: ({ code }: IpcError) => code,
}))
const { bringAttachments, localPathOf } = await import('.')
const { notices } = await import('../../ui/notices')

const here = {
  id: '1',
  name: 'a.png',
  path: '/here/a.png',
  url: 'here',
  category: 'image',
  isOfThisComputer: true,
} as const
const there = { id: '2', name: 'b.txt', path: '/there/b.txt', category: 'file' } as const

test('what was attached here goes to the computer of the session, and to no other', async () => {
  deviceFiles.attach.mockResolvedValue([{ path: '/there/a.png', url: 'there' }])
  expect(await bringAttachments('near', [here, there])).toEqual([here, there])
  expect(deviceFiles.attach).not.toHaveBeenCalled()
  // The flag has to be gone from the result, because the file then lies on the other computer;
  // path and url are those the host answered.
  const { isOfThisComputer: _, ...about } = here
  expect(await bringAttachments('far', [there, here])).toEqual([
    there,
    { ...about, path: '/there/a.png', url: 'there' },
  ])
  const files = [{ path: '/here/a.png', name: 'a.png' }]
  expect(deviceFiles.attach).toHaveBeenCalledExactlyOnceWith(expect.any(String), 'pc-1', files)
})

test.each([
  [new IpcError('DEVICE_LINK_DEVICE_OFFLINE', ''), 'chat.remoteFile.away'],
  [new IpcError('DEVICE_LINK_ACCESS_REVOKED', ''), 'DEVICE_LINK_ACCESS_REVOKED'],
  [new IpcError('SOURCE_CHANGED', ''), 'chat.remoteFile.changed'],
  [new Error('odd'), 'chat.remoteFile.failed'],
])('the user learns why files did not go along: %s', async (failure, text) => {
  deviceFiles.attach.mockRejectedValue(failure)
  expect(await bringAttachments('far', [here])).toBe(text)
})

test('a long transfer can be ended, and that is no fault', async () => {
  vi.useFakeTimers()
  let fail = (_: Error) => {}
  deviceFiles.fetch.mockReturnValue(new Promise((_, reject) => (fail = reject)))
  const path = localPathOf('/there/b.txt', 'far')
  // The notice waits 600 ms: at 599 there is none yet, and one more millisecond brings it.
  await vi.advanceTimersByTimeAsync(599)
  expect(notices.getSnapshot()).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  notices.getSnapshot()[0]?.action?.onSelect()
  expect(deviceFiles.cancel).toHaveBeenCalledWith(deviceFiles.fetch.mock.calls[0]?.[0])
  // The transfer rejects after the cancel, so its error counts as the user's own doing: no error
  // notice, and undefined as the path.
  fail(new IpcError('MUTATION_CANCELLED', ''))
  expect(await path).toBeUndefined()
  await vi.advanceTimersByTimeAsync(1000)
  expect(notices.getSnapshot()).toEqual([])
  vi.useRealTimers()
})
