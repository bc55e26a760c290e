import fs from 'node:fs/promises'
import path from 'node:path'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { errorCode } from '../../../foundation/errorCode'
import type { SubagentDefinition } from './definitions'

/** What it takes to let a subagent go on. pi keeps its own record of the conversation beside it. */
export interface SubagentRecord {
  /** Also pi's id of its conversation. */
  readonly id: string
  /** Marnu's session, whose subagent it is. */
  readonly sessionId: string
  readonly title: string
  /** The call that it works for. */
  readonly toolUseId: string
  readonly model: string
  readonly providerId: string | null
  readonly definition?: SubagentDefinition
}

const FILE = 'subagent.json'
const ID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/
/** Nobody goes on with one that is older. */
const KEPT_MS = 30 * 24 * 60 * 60_000

export class SubagentRecords {
  readonly #root: string

  constructor(runtimeRoot: string) {
    this.#root = path.join(runtimeRoot, 'subagents')
  }

  folderOf(id: string): string {
    return path.join(this.#root, id)
  }

  async write(record: SubagentRecord): Promise<void> {
    const folder = this.folderOf(record.id)
    await fs.mkdir(folder, { recursive: true, mode: 0o700 })
    await replaceFileDurably(path.join(folder, FILE), JSON.stringify(record))
  }

  /** Nothing for one of another session. */
  async read(id: string, sessionId: string): Promise<SubagentRecord | undefined> {
    if (!ID.test(id)) return undefined
    try {
      const record = parseJsonRecord(await fs.readFile(path.join(this.folderOf(id), FILE), 'utf8'))
      // Only this class writes them.
      return record?.id === id && record.sessionId === sessionId ? (record as unknown as SubagentRecord) : undefined
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return undefined
      throw error
    }
  }

  async removeOld(now = Date.now()): Promise<void> {
    for (const id of await this.#list()) {
      const { mtimeMs } = await fs.stat(this.folderOf(id))
      if (now - mtimeMs > KEPT_MS) await this.#remove(id)
    }
  }

  async removeOf(sessionId: string): Promise<void> {
    for (const id of await this.#list()) if (await this.read(id, sessionId)) await this.#remove(id)
  }

  #list(): Promise<readonly string[]> {
    return fs.readdir(this.#root).catch(() => [])
  }

  #remove(id: string): Promise<void> {
    return fs.rm(this.folderOf(id), { recursive: true, force: true })
  }
}
