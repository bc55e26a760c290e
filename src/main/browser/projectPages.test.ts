/*
 * Serves a project folder made on the real disk over HTTP and compares what comes back for places
 * inside and outside of it. The fixture puts a key file and a link to an outside file within the
 * project, so that lying below the folder by name isn't enough to be read. The server is closed
 * before the folder goes.
 */
import fs from 'node:fs'
import http from 'node:http'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { createProjectPages } from './projectPages'

const home = fs.mkdtempSync(path.join(os.tmpdir(), 'pages-'))
const project = path.join(home, 'my project')
fs.mkdirSync(path.join(project, 'site'), { recursive: true })
fs.writeFileSync(path.join(project, 'site', 'index.html'), '<h1>Hello</h1>')
fs.writeFileSync(path.join(project, '.env'), 'KEY=secret')
fs.writeFileSync(path.join(home, 'secret.txt'), 'secret')
fs.symlinkSync(path.join(home, 'secret.txt'), path.join(project, 'site', 'link.txt'))
const pages = createProjectPages({ workingDirOf: async () => project, isPathAllowed: () => true })
afterAll(() => {
  pages.dispose()
  fs.rmSync(home, { recursive: true })
})

/** Node knows no names below "localhost". */
const read = (address: string, place = '', host = new URL(address).host) =>
  new Promise<string>((resolve, reject) => {
    const { port, pathname } = new URL(address)
    const options = { port, host: '127.0.0.1', path: place || pathname, headers: { host } }
    http
      .get(options, async (answer) => resolve(`${answer.statusCode} ${(await answer.toArray()).join('')}`))
      .on('error', reject)
  })

test('a page of the project is shown under its path, and leads to nothing else on the disk', async () => {
  const file = path.join(project, 'site', 'index.html')
  const address = (await pages.servedAddress('s', file)) ?? ''
  expect(await read(address)).toBe('200 <h1>Hello</h1>')
  expect(await read(address, '/site/')).toBe('200 <h1>Hello</h1>')
  expect(pages.shownAddress(`${address}?a=1#b`)).toBe(`file://${file.replace(' ', '%20')}?a=1#b`)
  for (const place of ['/.env', '/site/link.txt', '/../secret.txt', '/%2e%2e/secret.txt', '/..%2fsecret.txt']) {
    // The URL parser resolves the plain and the %2e dots, so /secret.txt is looked for in the
    // project and isn't there. With %2f the dots survive until decoding, and the part ".." is
    // refused for its leading dot.
    expect(await read(address, place)).toBe('404 Not found')
  }
  // The first label of the host picks the folder, and "127" names none.
  expect(await read(address, '', '127.0.0.1')).toBe('404 Not found')
  await expect(pages.servedAddress('s', path.join(home, 'secret.txt'))).rejects.toThrow('no file of the project')
  expect(await pages.servedAddress('s', 'example.com')).toBeUndefined()
})
