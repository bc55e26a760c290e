import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { type Answer, type Realm, type Routes, refuse } from './state'

interface Publication {
  readonly version: string
  /** Whatever is asked for by its name is this file. */
  readonly file: string
  readonly isBeta?: boolean
  /** In place of what is true of the file. */
  readonly installer?: Readonly<Record<string, unknown>>
}

export type ReleaseControls = ReturnType<typeof releaseRoutes>['releases']

/** Where new versions of the app are published: manifests, packages and what is new in them. */
export function releaseRoutes(urls: Readonly<Partial<Record<Realm, string>>>) {
  const key = `${process.platform}-${process.arch}`
  const documents = new Map<string, unknown>()
  const packages = new Map<string, string>()
  const tell = (name: string): Answer =>
    documents.has(name) ? { body: documents.get(name) } : refuse(404, 'NOT_FOUND')
  const routes: Routes = {
    'GET /manifest-:name': (_, name = '') => tell(`manifest-${name}`),
    'GET /notice/:key/:name': (_, platform = '', name = '') => tell(`notice/${platform}/${name}`),
    'GET /packages/:name': ({ headers }, name = '') => {
      const file = packages.get(name)
      const start = Number(/^bytes=(\d+)-$/.exec(headers.range ?? '')?.[1] ?? 0)
      return file ? { status: start ? 206 : 200, file: { path: file, start } } : refuse(404, 'NOT_FOUND')
    },
  }
  const releases = {
    /** The setting by which an app finds them. */
    environment: (): Readonly<Record<string, string>> => ({ TOVRA_UPDATES_URL: urls.global ?? '' }),
    publish({ version, file, isBeta = false, installer }: Publication): void {
      const name = path.basename(file)
      const bytes = fs.readFileSync(file)
      packages.set(name, file)
      const truth = {
        file: `packages/${name}`,
        sha256: createHash('sha256').update(bytes).digest('hex'),
        size: bytes.length,
      }
      documents.set(`manifest-${key}${isBeta ? '-beta' : ''}.json`, { app: { version, installer: installer ?? truth } })
    },
    /** Of one version, or as "index" the list of those that have some. */
    publishNotes: (version: string, document: unknown) => void documents.set(`notice/${key}/${version}.json`, document),
  }
  return { routes, releases }
}
