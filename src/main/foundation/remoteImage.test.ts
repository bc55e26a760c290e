/*
 * Checks `fetchRemoteImage` against made-up `fetch` functions, without a network: what it returns,
 * which answers it refuses and that it gives up in time.
 */
import { expect, test } from 'vitest'
import { fetchRemoteImage } from './remoteImage'

const answering = (body: ConstructorParameters<typeof Response>[0], init?: ResponseInit) => async () =>
  new Response(body, init)
/**
 * Never closes and comes without a `content-length`, so its case passes only if the reading itself
 * stops at the limit.
 */
const endless = () => new ReadableStream({ pull: (controller) => controller.enqueue(new Uint8Array(1024 * 1024)) })

test('a picture comes with its type, as far as the server names one', async () => {
  const withType = (type: string) =>
    fetchRemoteImage(answering('pixels', { headers: { 'content-type': type } }), 'https://a.test/x')
  expect(await withType(' image/png ; charset=x')).toEqual({ buffer: Buffer.from('pixels'), mimeType: 'image/png' })
  expect(await withType('text/html')).toEqual({ buffer: Buffer.from('pixels') })
})

test.each([
  [answering('', { status: 404 }), 'HTTP 404'],
  [answering('x', { headers: { 'content-length': '999999999' } }), '图片过大'],
  [answering(endless()), '图片过大'],
  [answering(null), 'empty response body'],
])('a picture that can not be had is refused: %#', async (fetch, told) => {
  await expect(fetchRemoteImage(fetch, 'https://a.test/x')).rejects.toThrow(told)
})

test('a server that never answers is not waited for', async () => {
  const hang = (_: unknown, init?: RequestInit) =>
    new Promise<Response>((_resolve, reject) => {
      // Rejects with the reason for the abort, so the expected `too long` can only come from the
      // timer, set to 10 ms here.
      init?.signal?.addEventListener('abort', () => reject(init.signal?.reason))
    })
  await expect(fetchRemoteImage(hang as typeof fetch, 'https://a.test/x', 10)).rejects.toThrow('too long')
})
