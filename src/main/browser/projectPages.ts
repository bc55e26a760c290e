import { randomBytes } from 'node:crypto'
import { createReadStream } from 'node:fs'
import fs from 'node:fs/promises'
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { listenOnLoopback } from '@marnu/host-files/loopback'
import { isWithin } from '@marnu/host-files/places'
import { contentTypeOf } from '../foundation/contentTypes'

export interface ProjectPagesOptions {
  readonly workingDirOf: (sessionId: string) => Promise<string | null>
  readonly isPathAllowed: (path: string) => boolean
}

/**
 * The files of a project as pages. Each folder has a site of its own, so that its pages reach neither the rest of the disk
 * nor one another. Only who knows the site's name gets anything; users read and type the path of the file.
 */
export function createProjectPages({ workingDirOf, isPathAllowed }: ProjectPagesOptions) {
  /** By name. */
  const folders = new Map<string, string>()
  let listening: Promise<number> | undefined
  let server: http.Server | undefined

  async function findFile({ url = '/', headers, method }: IncomingMessage): Promise<string | undefined> {
    const folder = folders.get(headers.host?.split('.')[0] ?? '')
    const { pathname } = URL.parse(url, 'http://project') ?? {}
    if (!folder || !pathname || method !== 'GET') return undefined
    const parts = decodeURIComponent(pathname).split('/').filter(Boolean)
    // Keys and the history of a project are no part of its pages.
    if (parts.some((part) => part.startsWith('.') || /[\\\0]/.test(part))) return undefined
    const file = await fs.realpath(path.join(folder, ...parts))
    if (!isWithin(await fs.realpath(folder), file) || !isPathAllowed(file)) return undefined
    return (await fs.stat(file)).isDirectory() ? fs.realpath(path.join(file, 'index.html')) : file
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const file = await findFile(request).catch(() => undefined) // it isn't there
    if (file === undefined) return void response.writeHead(404, { 'content-type': 'text/plain' }).end('Not found')
    response.writeHead(200, { 'content-type': contentTypeOf(file, 'text/plain'), 'cache-control': 'no-store' })
    createReadStream(file)
      .on('error', () => response.destroy())
      .pipe(response)
  }

  function listen(): Promise<number> {
    server = http.createServer((request, response) => void answer(request, response))
    return listenOnLoopback(server)
  }

  return {
    /** Where the browser finds a file that the user has named; undefined where they mean a site. */
    async servedAddress(sessionId: string, typed: string): Promise<string | undefined> {
      if (!path.isAbsolute(typed) && !/^file:/i.test(typed)) return undefined
      const url = URL.parse(path.isAbsolute(typed) ? pathToFileURL(typed).href : typed)
      const folder = await workingDirOf(sessionId)
      const file = url && fileURLToPath(new URL(url.pathname, 'file:'))
      if (!folder || !file || !isWithin(folder, file))
        throw new Error(`This is no file of the project: ${typed.slice(0, 200)}`)
      const known = [...folders].find(([, served]) => served === folder)?.[0]
      const name = known ?? `p${randomBytes(16).toString('hex')}`
      folders.set(name, folder)
      listening ??= listen()
      const place = path.relative(folder, file).split(path.sep).map(encodeURIComponent).join('/')
      return `http://${name}.localhost:${await listening}/${place}${url.search}${url.hash}`
    },
    /** The address as users know it. */
    shownAddress(address: string): string {
      const url = URL.parse(address)
      const folder = folders.get(url?.hostname.split('.')[0] ?? '')
      if (!url || !folder) return address
      return pathToFileURL(path.join(folder, decodeURIComponent(url.pathname))).href + url.search + url.hash
    },
    dispose: () => void server?.close(),
  }
}
