import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { errorCode } from '../foundation/errorCode'
import { withCrossProcessLock } from '../foundation/locks'
import { isProcessAlive, ownProcessStartIdentity } from '../foundation/processIdentity'
import { SCHEMA_IN_USE_WAIT_MS, SCHEMA_LEASE_POLL_MS, SCHEMA_LEASE_WAIT_MS } from './limits'

/**
 * Several processes may open the same database. Whoever changes its schema holds the one writer lease, whoever only
 * uses it a reader lease. A writer creates its file before it looks for readers and a reader creates its own before it
 * looks for a writer, so the two never hold a lease at the same time.
 */
export interface SchemaLease {
  readonly kind: 'writer' | 'reader'
  /** The file that stands for the lease, and the token in it. Any thread of the process can release it with them. */
  readonly file: string
  readonly token: string
}

export type LeaseResult =
  | { readonly acquired: true; readonly lease: SchemaLease }
  | { readonly acquired: false; readonly reason: 'writer-active' }
  | { readonly acquired: false; readonly reason: 'readers-active'; readonly activeReaderCount: number }

interface LeaseRecord {
  readonly pid: number
  readonly token: string
  readonly processStartIdentity: string | null
}

const writerFile = (dbPath: string) => `${dbPath}.schema-writer.json`
const readersDir = (dbPath: string) => `${dbPath}.schema-readers`
const readerFile = (dbPath: string, token: string) => path.join(readersDir(dbPath), `${process.pid}-${token}.json`)
/** A file without a record is one that is being written, unless it stays that way. */
const MALFORMED_AFTER_MS = 5_000

export async function acquireSchemaMigrationWriterLease(
  dbPath: string,
  token: string = randomUUID(),
): Promise<LeaseResult> {
  const file = writerFile(dbPath)
  await removeWhenDead(file)
  if (!(await createLeaseFile(file, token))) return { acquired: false, reason: 'writer-active' }
  const lease: SchemaLease = { kind: 'writer', file, token }
  const activeReaderCount = await countReaders(dbPath)
  if (!activeReaderCount) return { acquired: true, lease }
  releaseSchemaLease(lease)
  return { acquired: false, reason: 'readers-active', activeReaderCount }
}

export async function acquireSchemaMigrationReaderLease(
  dbPath: string,
  token: string = randomUUID(),
): Promise<LeaseResult> {
  const writer = writerFile(dbPath)
  const isWriterActive = async () => {
    await removeWhenDead(writer)
    return fs.existsSync(writer)
  }
  if (await isWriterActive()) return { acquired: false, reason: 'writer-active' }
  const lease = await createReaderLease(dbPath, token)
  if (!lease) return { acquired: false, reason: 'writer-active' }
  if (!(await isWriterActive())) return { acquired: true, lease }
  releaseSchemaLease(lease)
  return { acquired: false, reason: 'writer-active' }
}

/** Turns a writer into a reader without a moment in which the database is free for another writer. */
export async function downgradeToReader(dbPath: string, writer: SchemaLease): Promise<SchemaLease> {
  const reader = await createReaderLease(dbPath, writer.token)
  if (!reader) throw new Error('the reader lease of the database could not be created')
  releaseSchemaLease(writer)
  return reader
}

/** Whether any process has the database open, this one included. */
export async function isDatabaseInUse(dbPath: string): Promise<boolean> {
  await removeWhenDead(writerFile(dbPath))
  return fs.existsSync(writerFile(dbPath)) || (await countReaders(dbPath)) > 0
}

/** Removes the lease's file if it is still the owner's own. */
export function releaseSchemaLease({ file, token }: Pick<SchemaLease, 'file' | 'token'>): void {
  if (readRecord(file)?.token === token) fs.rmSync(file, { force: true })
}

/** Releases whatever a start-up with this token held when its thread died. */
export function releaseLeasesOf(dbPath: string, token: string): void {
  for (const file of [writerFile(dbPath), readerFile(dbPath, token)]) releaseSchemaLease({ file, token })
}

export interface StartupLeaseOptions {
  readonly dbPath: string
  readonly token: string
  /** This instance only joins another one and never changes the schema. */
  readonly passive: boolean
  /** Whether the schema is one that a reader of this build can work with. */
  readonly isUsableAsItIs: () => boolean
  readonly writerWaitMs?: number
  readonly inUseWaitMs?: number
}

export type StartupLeaseResult =
  | { readonly acquired: true; readonly lease: SchemaLease }
  | { readonly acquired: false; readonly reason: 'busy' | 'in-use' }

/**
 * The writer lease when the database is free, otherwise a reader lease on a database that needs no change. Another
 * start-up, or an older process that is about to end, is waited for.
 */
export async function acquireSchemaStartupLease(options: StartupLeaseOptions): Promise<StartupLeaseResult> {
  const { dbPath, token, passive, isUsableAsItIs } = options
  const started = Date.now()
  for (;;) {
    const first = passive
      ? await acquireSchemaMigrationReaderLease(dbPath, token)
      : await acquireSchemaMigrationWriterLease(dbPath, token)
    const result =
      !first.acquired && first.reason === 'readers-active'
        ? await acquireSchemaMigrationReaderLease(dbPath, token)
        : first
    if (result.acquired) {
      if (result.lease.kind === 'writer' || isUsableAsItIs()) return result
      releaseSchemaLease(result.lease)
    }
    const waited = Date.now() - started
    if (result.acquired && waited >= (options.inUseWaitMs ?? SCHEMA_IN_USE_WAIT_MS)) {
      return { acquired: false, reason: 'in-use' }
    }
    if (waited >= (options.writerWaitMs ?? SCHEMA_LEASE_WAIT_MS)) return { acquired: false, reason: 'busy' }
    // Two processes that both try to become the writer must not keep meeting.
    await delay(SCHEMA_LEASE_POLL_MS * (1 + Math.random()))
  }
}

async function createReaderLease(dbPath: string, token: string): Promise<SchemaLease | undefined> {
  fs.mkdirSync(readersDir(dbPath), { recursive: true, mode: 0o700 })
  const file = readerFile(dbPath, token)
  return (await createLeaseFile(file, token)) ? { kind: 'reader', file, token } : undefined
}

async function createLeaseFile(file: string, token: string): Promise<boolean> {
  const record: LeaseRecord = { pid: process.pid, token, processStartIdentity: await ownProcessStartIdentity() }
  try {
    fs.writeFileSync(file, JSON.stringify(record), { flag: 'wx', mode: 0o600 })
    return true
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false
    throw error
  }
}

async function countReaders(dbPath: string): Promise<number> {
  const directory = readersDir(dbPath)
  if (!fs.existsSync(directory)) return 0
  const files = fs.readdirSync(directory).map((name) => path.join(directory, name))
  const dead = await Promise.all(files.map(isDead))
  // Nobody else ever uses the name of a reader's file, so a dead one can simply go.
  for (const [index, file] of files.entries()) if (dead[index]) fs.rmSync(file, { force: true })
  return files.filter((file) => fs.existsSync(file)).length
}

/**
 * Takes the file of a dead writer away. Between the look and the deed another process may have done the same and put
 * its own live lease there, so one process at a time does it, and it checks what it has in its hands.
 */
async function removeWhenDead(file: string): Promise<void> {
  if (!(await isDead(file))) return
  await withCrossProcessLock(`${file}.lock`, { label: 'schema-lease', waitMs: 0 }, async ({ held }) => {
    if (!held) return
    const dead = readRecord(file)
    if (!(await isDead(file))) return
    const aside = `${file}.dead-${process.pid}-${randomUUID()}`
    try {
      fs.renameSync(file, aside)
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return
      throw error
    }
    if (readRecord(aside)?.token !== dead?.token) fs.linkSync(aside, file)
    fs.rmSync(aside, { force: true })
  })
}

async function isDead(file: string): Promise<boolean> {
  const record = readRecord(file)
  if (record) return !(await isProcessAlive(record.pid, record.processStartIdentity))
  const modified = fs.statSync(file, { throwIfNoEntry: false })?.mtimeMs
  return modified !== undefined && Math.abs(Date.now() - modified) > MALFORMED_AFTER_MS
}

function readRecord(file: string): LeaseRecord | undefined {
  try {
    const { pid, token, processStartIdentity } = JSON.parse(fs.readFileSync(file, 'utf8')) as Record<string, unknown>
    if (typeof pid !== 'number' || typeof token !== 'string') return undefined
    return { pid, token, processStartIdentity: typeof processStartIdentity === 'string' ? processStartIdentity : null }
  } catch {
    // Missing or half written: the caller looks at the file's age.
    return undefined
  }
}
