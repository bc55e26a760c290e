import fs from 'node:fs'
import path from 'node:path'
import { parseJson } from '@marnu/maker-shared/records'
import { askNpm } from './npmRegistry'
import type { PinnedPackage } from './pins'
import { byVersion } from './versions'

const PACKAGE = '@earendil-works/pi-coding-agent'
const KEPT_MS = 60 * 60_000

interface PiReleasesOptions {
  /** The one that the app was made for. A newer one of the same major version speaks the same protocol. */
  readonly pinned: string
  readonly environment: () => Promise<Readonly<Record<string, string>>>
  readonly signal: AbortSignal
}

/** Versions of pi that came out after this app. npm fetches them, and checks them against what its registry says. */
export class PiReleases {
  readonly #options: PiReleasesOptions
  /** What the registry said last, also while it is out of reach. */
  known: string
  #latest: { readonly version: Promise<string>; readonly until: number } | undefined

  constructor(options: PiReleasesOptions) {
    this.#options = options
    this.known = options.pinned
  }

  /** Asked for once an hour. */
  latest(): Promise<string> {
    if (!this.#latest || this.#latest.until < Date.now()) {
      const version = this.#findLatest()
      const latest = { version, until: Date.now() + KEPT_MS }
      this.#latest = latest
      version.then(
        (found) => {
          this.known = found
        },
        () => {
          if (this.#latest === latest) this.#latest = undefined
        },
      )
    }
    return this.#latest.version
  }

  async #findLatest(): Promise<string> {
    const { pinned, environment, signal } = this.#options
    const wanted = `${PACKAGE}@${Number.parseInt(pinned, 10)}`
    const args = ['view', wanted, 'version', '--json', '--fetch-retries=0']
    const answer = parseJson(await askNpm(args, { env: await environment(), signal }))
    const released = [answer].flat().filter((version) => typeof version === 'string' && /^[\d.]+$/.test(version))
    return [pinned, ...released.map(String)].sort(byVersion).at(-1) ?? pinned
  }

  /** Puts it with all that it needs into a new folder. Nothing of it runs on the way. */
  async fetch(version: string, folder: string, beside: readonly PinnedPackage[], signal: AbortSignal): Promise<void> {
    fs.mkdirSync(folder, { recursive: true })
    fs.writeFileSync(path.join(folder, 'package.json'), '{"private":true}')
    const wanted = [`${PACKAGE}@${version}`, ...beside.map((other) => `${other.name}@${other.version}`)]
    const how = ['--ignore-scripts', '--global=false', '--location=project', '--omit=dev', '--no-audit', '--no-fund']
    await askNpm(['install', ...how, ...wanted], { env: await this.#options.environment(), signal, folder })
  }
}
