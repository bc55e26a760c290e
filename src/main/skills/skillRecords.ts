import fs from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import type { HubScope } from '@marnu/maker-shared/channels'
import { isRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'

/** Where a skill was installed from. The same name at another address may be another skill. */
export interface HubOrigin {
  readonly address: string
  readonly scope: HubScope
  readonly version: string
}

export const isSameHub = (one: HubOrigin | undefined, other: Omit<HubOrigin, 'version'>): boolean =>
  one?.address === other.address && one.scope === other.scope

export interface SkillRecord {
  /** Of its files as they were imported or published. */
  readonly folderHash: string
  /** What it was imported from. */
  readonly source?: string | undefined
  readonly hub?: HubOrigin | undefined
  /** The links to it that the app has made. */
  readonly links: readonly string[]
  /** In seconds. */
  readonly installedAt: number
  readonly updatedAt: number
}

/** What the app knows of each skill beside its files. A record that is lost takes no skill with it. */
export class SkillRecords {
  readonly #folder: string

  constructor(folder: string) {
    this.#folder = folder
  }

  read(name: string): SkillRecord | undefined {
    const record = parseJsonRecord(readAtomicFileSync(this.#fileOf(name)))
    if (record?.skillName !== name) return undefined
    const { folderHash, source, hub, links, installedAt, updatedAt } = isRecord(record.install) ? record.install : {}
    const from = textOf(source)
    const { address, scope, version } = isRecord(hub) ? hub : {}
    const origin: HubOrigin = {
      address: textOf(address) ?? '',
      scope: scope === 'team' ? 'team' : 'market',
      version: textOf(version) ?? '',
    }
    return {
      folderHash: textOf(folderHash) ?? '',
      ...(from && { source: from }),
      ...(origin.address && { hub: origin }),
      links: Array.isArray(links) ? links.filter((link) => typeof link === 'string' && path.isAbsolute(link)) : [],
      installedAt: Number(installedAt) || 0,
      updatedAt: Number(updatedAt) || 0,
    }
  }

  change(name: string, part: Partial<SkillRecord>): void {
    const now = Math.floor(Date.now() / 1000)
    const former = this.read(name) ?? { folderHash: '', links: [], installedAt: now }
    const install = { ...former, ...part, updatedAt: now }
    fs.mkdirSync(this.#folder, { recursive: true })
    atomicWriteFileSync(
      this.#fileOf(name),
      `${JSON.stringify({ schemaVersion: 1, skillName: name, install }, null, 2)}\n`,
    )
  }

  move(from: string, to: string): void {
    const record = this.read(from)
    // By its new name, a hub may have another skill.
    if (record) this.change(to, { ...record, hub: undefined })
    this.remove(from)
  }

  remove(name: string): void {
    fs.rmSync(this.#fileOf(name), { force: true })
  }

  /** Also of skills that are gone. */
  names(): readonly string[] {
    const files = fs.existsSync(this.#folder) ? fs.readdirSync(this.#folder) : []
    return files.filter((file) => file.endsWith('.json')).map((file) => file.slice(0, -'.json'.length))
  }

  #fileOf(name: string): string {
    return path.join(this.#folder, `${name}.json`)
  }
}
