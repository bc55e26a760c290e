import { randomBytes } from 'node:crypto'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import type { FileDialog } from '../types'
import type { Buses } from './buses'
import { dictionary, type Variant } from './busValues'
import { BusError } from './dbus'
import type { FileRequest } from './dialogFiles'

const portal = { destination: 'org.freedesktop.portal.Desktop', path: '/org/freedesktop/portal/desktop' }
const REQUEST = 'org.freedesktop.portal.Request'
const CHOSEN = 0

/** Asks the desktop's own file dialog. Undefined when there is none. */
export async function choosePathsInPortal(buses: Buses, request: FileRequest): Promise<readonly string[] | undefined> {
  const bus = await buses.session()
  if (!bus) return undefined
  // The answer comes as a signal of an object whose path is known beforehand, so that it can't be missed.
  const token = `marnu${randomBytes(8).toString('hex')}`
  const handle = `${portal.path}/request/${bus.name.slice(1).replaceAll('.', '_')}/${token}`
  const releases: (() => void)[] = []
  try {
    const answer = new Promise<readonly string[]>((resolve) => {
      releases.push(
        bus.listen({ interface: REQUEST, member: 'Response', path: handle }, ([code, results]) =>
          resolve(code === CHOSEN ? pathsIn(results) : []),
        ),
        // Without the portal there is no dialog any more.
        bus.listen({ interface: 'org.freedesktop.DBus', member: 'NameOwnerChanged' }, ([name, , owner]) => {
          if (name === portal.destination && !owner) resolve([])
        }),
        bus.onClosed(() => resolve([])),
      )
    })
    await bus.call({
      ...portal,
      interface: 'org.freedesktop.portal.FileChooser',
      member: request.kind === 'save' ? 'SaveFile' : 'OpenFile',
      signature: 'ssa{sv}',
      body: ['', request.title, Object.entries(optionsOf(request, token))],
      timeoutMs: 5000,
    })
    return await answer
  } catch (error) {
    // A dialog that comes too late would stand beside the one that is shown instead.
    if (error instanceof BusError && error.code.endsWith('.Timeout')) {
      bus.call({ ...portal, path: handle, interface: REQUEST, member: 'Close' }).catch(() => {})
    }
    return undefined
  } finally {
    for (const release of releases) release()
  }
}

function optionsOf(request: FileRequest, token: string): Record<string, Variant> {
  const options: Record<string, Variant> = {
    handle_token: ['s', token],
    modal: ['b', true],
    current_folder: ['ay', pathBytes(request.folder)],
  }
  if (request.kind === 'directory') options.directory = ['b', true]
  if (request.multiple) options.multiple = ['b', true]
  if (request.kind === 'save' && request.name) options.current_name = ['s', request.name]
  if (request.filters.length) options.filters = ['a(sa(us))', request.filters.map(portalFilter)]
  return options
}

function portalFilter({ name, extensions }: NonNullable<FileDialog['filters']>[number]): unknown {
  const GLOB = 0
  return [name, extensions.map((extension) => [GLOB, extension === '*' ? '*' : `*.${extension}`])]
}

/** Paths travel as bytes with a zero at the end. */
function pathBytes(file: string): Buffer {
  return Buffer.from(`${file}\0`)
}

function pathsIn(results: unknown): readonly string[] {
  const uris: unknown = dictionary(results).get('uris')
  const files = Array.isArray(uris) ? uris.filter((uri) => typeof uri === 'string' && uri.startsWith('file:')) : []
  return files.map((uri) => path.normalize(fileURLToPath(uri)))
}
