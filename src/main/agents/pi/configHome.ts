/*
 * Gives each pi process a private configuration folder, and clears away such folders once nobody
 * uses them. An owner file in each folder names the process that made it. The homes of this
 * process also stand in a shared set from their claim until their removal. The sweep relies on
 * both: it spares what is in the set, and for the rest reads the owner file to see whether its
 * process still runs.
 */
import { createHash, randomUUID } from 'node:crypto'
import fs from 'node:fs'
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { readBoundedFileNoFollowSync } from '@marnu/host-files/boundedReads'
import { isProcessRunning } from '@marnu/host-files/processes'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'

const LOCAL_CONFIG_HOME_OWNER_FILE = '.marnu-owner.json'
const LOCAL_CONFIG_HOME_OWNER_VERSION = 2
const LOCAL_CONFIG_HOME_RUNTIME_ID_RE = /^pi-[0-9a-f-]{36}$/
const SHA256_HEX_RE = /^[0-9a-f]{64}$/
const MAX_OWNER_BYTES = 1024
const HOMES_FOLDER = 'run-tmp'
/** One without a readable owner may be one that is just being made. */
const UNOWNED_LIMIT_MS = 60 * 60_000

/**
 * What the owner file holds. Version 1 records are returned without runtimeId and sessionIdHash;
 * version 2 records must have both.
 */
export interface LocalConfigHomeOwner {
  readonly version: number
  readonly ownerPid: number
  readonly createdAt: number
  /**
   * Has to match the folder in which the file lies, so a record that was copied elsewhere does not
   * count.
   */
  readonly directoryName: string
  readonly runtimeId?: string
  readonly sessionIdHash?: string
}

export interface ConfigHome {
  readonly path: string
  /** Never fails; what could not be removed is tried again at the next call, and by the next sweep. */
  remove(): Promise<void>
}

type HomeLog = Pick<Logger, 'debug'>

/** The homes in use and the sweeps that run, by their paths. */
const activeHomes = new Set<string>()
const sweeps = new Set<string>()

/** Makes the folder that one pi process sees as its whole configuration. */
export async function createLocalConfigHome(
  runtimeRoot: string,
  sessionId: string,
  files: Readonly<Record<string, string>>,
  log: HomeLog,
): Promise<ConfigHome> {
  const runtimeId = `pi-${randomUUID()}`
  const home = path.join(runtimeRoot, HOMES_FOLDER, runtimeId)
  await mkdir(home, { recursive: true, mode: 0o700 })
  // Made before the claim, so a failure at any later step can clean up the folder.
  const remove = removalOf(home, log)
  try {
    // The claim comes before the configuration, so a sweep by another process soon finds an owner.
    await registerLocalConfigHome(home, sessionId, runtimeId)
    const written = Object.entries(files).map(([name, content]) =>
      writeFile(path.join(home, name), content, { mode: 0o600 }),
    )
    await Promise.all(written)
  } catch (error) {
    await remove()
    throw error
  }
  return { path: home, remove }
}

/** Claims a new home. */
export async function registerLocalConfigHome(home: string, sessionId: string, runtimeId: string): Promise<void> {
  const directoryName = path.basename(home)
  // The sweep touches only folders with names of this form. One with another name would be left
  // lying for good.
  if (directoryName !== runtimeId || !LOCAL_CONFIG_HOME_RUNTIME_ID_RE.test(runtimeId)) {
    throw new Error('pi: invalid local config-home runtime identity')
  }
  // Entered before the file is written: a home with this process as its owner that is not in the
  // set counts as stale.
  activeHomes.add(path.resolve(home))
  const owner: LocalConfigHomeOwner = {
    version: LOCAL_CONFIG_HOME_OWNER_VERSION,
    ownerPid: process.pid,
    createdAt: Date.now(),
    directoryName,
    runtimeId,
    sessionIdHash: createHash('sha256').update(sessionId).digest('hex'),
  }
  try {
    // The flag "wx" makes the write fail if an owner file exists, so an earlier claim is not
    // overwritten.
    await writeFile(path.join(home, LOCAL_CONFIG_HOME_OWNER_FILE), `${JSON.stringify(owner)}\n`, {
      flag: 'wx',
      mode: 0o600,
    })
  } catch (error) {
    activeHomes.delete(path.resolve(home))
    throw error
  }
}

export function readLocalConfigHomeOwner(home: string): LocalConfigHomeOwner | undefined {
  try {
    const bytes = readBoundedFileNoFollowSync(path.join(home, LOCAL_CONFIG_HOME_OWNER_FILE), MAX_OWNER_BYTES)
    const record = parseJsonRecord(bytes?.toString('utf8'))
    // Without a readable record all of these are undefined, and the check of ownerPid turns them
    // away.
    const { version, ownerPid, createdAt, directoryName, runtimeId, sessionIdHash } = record ?? {}
    if (!isPositive(ownerPid) || !isPositive(createdAt) || directoryName !== path.basename(home)) return undefined
    if (version === 1) return { version, ownerPid, createdAt, directoryName }
    if (version !== LOCAL_CONFIG_HOME_OWNER_VERSION || runtimeId !== directoryName) return undefined
    if (!LOCAL_CONFIG_HOME_RUNTIME_ID_RE.test(directoryName)) return undefined
    if (typeof sessionIdHash !== 'string' || !SHA256_HEX_RE.test(sessionIdHash)) return undefined
    return { version, ownerPid, createdAt, directoryName, runtimeId: directoryName, sessionIdHash }
  } catch {
    return undefined // There is no owner's record.
  }
}

/**
 * Refuses 0, negative numbers, fractions and numbers written as strings.
 */
const isPositive = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0

function removalOf(home: string, log: HomeLog): () => Promise<void> {
  let removal: Promise<void> | undefined
  return () => {
    // Calls during a removal share its promise, and after a success later calls do nothing more.
    // Only a failure clears it, so that the next call tries again.
    removal ??= removeHome(home).catch((error) => {
      removal = undefined
      log.debug('pi configHome cleanup failed (retried next startSession)', {
        directoryName: path.basename(home),
        error: errorText(error),
      })
    })
    return removal
  }
}

async function removeHome(home: string): Promise<void> {
  // Taken out before the deletion: if that fails, the home counts as stale and a later sweep can
  // take it, even in this same process.
  activeHomes.delete(path.resolve(home))
  await rm(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
}

/** Removes what crashed hosts have left behind, without holding anybody up. */
export function scheduleStaleLocalConfigHomeSweep(runtimeRoot: string, log: HomeLog): void {
  const folder = path.resolve(runtimeRoot, HOMES_FOLDER)
  // One sweep for a folder at a time. The entry goes when the sweep is over, failed or not, so a
  // later call can schedule another.
  if (sweeps.has(folder)) return
  sweeps.add(folder)
  const sweep = async () => {
    try {
      await removeStaleHomes(folder)
    } catch (error) {
      log.debug('pi configHome orphan scan failed (non-fatal)', { error: errorText(error) })
    }
    sweeps.delete(folder)
  }
  // Runs after the current work, and does not keep the process alive.
  setTimeout(sweep, 0).unref()
}

async function removeStaleHomes(folder: string): Promise<void> {
  // The folder does not exist until the first home is made.
  const names = fs.existsSync(folder) ? await readdir(folder) : []
  for (const name of names) {
    const home = path.join(folder, name)
    if (LOCAL_CONFIG_HOME_RUNTIME_ID_RE.test(name) && isStale(home)) await removeHome(home)
  }
}

function isStale(home: string): boolean {
  // The paths compare equal because the sweep starts from a resolved folder and the set holds
  // resolved paths.
  if (activeHomes.has(home)) return false
  const owner = readLocalConfigHomeOwner(home)
  // With no valid owner only the age decides: a folder changed 30 minutes ago stays, one changed
  // 61 minutes ago goes.
  if (!owner) return Date.now() - fs.statSync(home).mtimeMs > UNOWNED_LIMIT_MS
  // The own process id on a home that is not in the set means that its removal failed, or that an
  // earlier process had the same number.
  return owner.ownerPid === process.pid || !isProcessRunning(owner.ownerPid)
}
