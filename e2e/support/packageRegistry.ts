/*
 * Keeps published packages in memory and serves them over HTTP: the bare name of a package gives
 * the description of its versions, and a path with `/-/` gives a tarball. `publish` packs the
 * files through a temporary folder and stores the bytes, from which both the download and the
 * digest in the description come. `lose` only marks a version, so it stays described while its
 * download fails.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { create } from 'tar'

/** The files of a package by their paths. "package.json" gets its name and version from the registry. */
export type PackageFiles = Readonly<Record<string, string | Uint8Array>>

export interface PackageRegistry {
  readonly url: string
  /** What was asked for, oldest first. */
  readonly requests: string[]
  /** Answers its digest, as npm writes it. */
  publish(name: string, version: string, files: PackageFiles, manifest?: Readonly<Record<string, unknown>>): string
  /** Each tarball of this version is refused from now on. */
  lose(name: string, version: string): void
  close(): Promise<void>
}

interface Published {
  readonly manifest: Readonly<Record<string, unknown>>
  readonly tarball: Buffer
  isLost: boolean
}

/** A registry on loopback that speaks as much of npm's protocol as an installation needs. */
export async function packageRegistry(scratch: string): Promise<PackageRegistry> {
  const packages = new Map<string, Map<string, Published>>()
  const requests: string[] = []
  const server = http.createServer((request, response) => {
    const asked = decodeURIComponent(request.url ?? '').slice(1)
    requests.push(asked)
    const [, name = asked, file = ''] = /^(.+)\/-\/(.+)\.tgz$/.exec(asked) ?? []
    // As npm's own registry names them, or shorter.
    const version = file.replace(`${name.split('/').at(-1)}-`, '')
    const versions = packages.get(name)
    const found = versions?.get(version)
    if (found && !found.isLost) return response.end(found.tarball)
    // Refuses unknown packages, and tarballs that are lost or were never published.
    if (!versions || version) return response.writeHead(404).end('{"error":"Not found"}')
    response.setHeader('content-type', 'application/json')
    response.end(JSON.stringify(describe(name, versions, url)))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return {
    url,
    requests,
    publish(name, version, files, manifest = {}) {
      // Name and version come last, so that `manifest` can't override them.
      const whole = { ...manifest, name, version }
      const tarball = pack(scratch, { ...files, 'package.json': JSON.stringify(whole) })
      const versions = packages.get(name) ?? new Map<string, Published>()
      // Publishing a version again replaces its tarball and makes a lost one available, but keeps
      // its place in the order.
      packages.set(name, versions.set(version, { manifest: whole, tarball, isLost: false }))
      return integrityOf(tarball)
    },
    lose(name, version) {
      const published = packages.get(name)?.get(version)
      if (published) published.isLost = true
    },
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}

const integrityOf = (tarball: Buffer) => `sha512-${createHash('sha512').update(tarball).digest('base64')}`

function describe(name: string, versions: ReadonlyMap<string, Published>, url: string) {
  const described = [...versions].map(([version, { manifest, tarball }]) => {
    const integrity = integrityOf(tarball)
    const dist = { tarball: `${url}/${name}/-/${version}.tgz`, integrity }
    const { preinstall, install, postinstall } = (manifest.scripts ?? {}) as Record<string, string>
    const hasInstallScript = Boolean(preinstall || install || postinstall)
    return [version, { ...manifest, dist, ...(hasInstallScript && { hasInstallScript }) }] as const
  })
  // The latest is the version that was added last, not the highest: 2.0.0 followed by 1.0.0 makes
  // 1.0.0 the latest.
  return { name, 'dist-tags': { latest: described.at(-1)?.[0] }, versions: Object.fromEntries(described) }
}

function pack(scratch: string, files: PackageFiles): Buffer {
  const folder = fs.mkdtempSync(path.join(scratch, 'pack-'))
  writeFiles(path.join(folder, 'package'), files)
  const file = path.join(folder, 'package.tgz')
  // Archives only the `package` folder, so the tarball beside it doesn't take in itself. `sync`
  // has the file complete before it is read.
  create({ cwd: folder, file, gzip: true, sync: true }, ['package'])
  const tarball = fs.readFileSync(file)
  fs.rmSync(folder, { recursive: true })
  return tarball
}

export function writeFiles(folder: string, files: PackageFiles): void {
  for (const [name, content] of Object.entries(files)) {
    const file = path.join(folder, name)
    fs.mkdirSync(path.dirname(file), { recursive: true })
    fs.writeFileSync(file, content)
  }
}
