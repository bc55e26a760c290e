/*
 * Downloads adb from Google and unpacks it into a folder for one platform and architecture.
 * `preparePlatformTools` compares the digest of the archive, writes the wanted files to a folder
 * beside the final one, and renames that folder as its last step. `arePlatformToolsPrepared` can
 * therefore take the mere presence of the final folder as the sign that a preparation came to its
 * end.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { isReachable } from '@marnu/host-files/isReachable'
import { readBoundedBytes } from '../foundation/boundedText'
import { errorText } from '../foundation/errorCode'
import { listZip } from '../foundation/unzip'
import { DOWNLOAD_MS, MAX_DOWNLOAD_BYTES, MAX_UNPACKED_BYTES } from './limits'
import { AndroidDriverError } from './types'

interface Download {
  readonly address: string
  /** As Google's own list has it. */
  readonly sha1: string
}

const RELEASE = 'https://dl.google.com/android/repository/platform-tools_r36.0.0'
/**
 * One archive serves both Intel and Apple processors.
 */
const DARWIN: Download = { address: `${RELEASE}-darwin.zip`, sha1: '69ffc978ad66667c6b2eb7979a09f5af20f83aaa' }
const DOWNLOADS: Readonly<Record<string, Download>> = {
  'linux-x64': { address: `${RELEASE}-linux.zip`, sha1: 'ddb0cd76d952d9a1f4c8a32e4ec0e73d7a8bebb8' },
  'darwin-x64': DARWIN,
  'darwin-arm64': DARWIN,
  'win32-x64': { address: `${RELEASE}-win.zip`, sha1: '18bb505f9fbfbdf1e44fca4d794e74e01b63d30e' },
}
/** adb, and what it needs on Windows. */
const WANTED = /^platform-tools\/(adb|adb\.exe|AdbWinApi\.dll|AdbWinUsbApi\.dll|NOTICE\.txt)$/

export const adbName = (platform: NodeJS.Platform): string => (platform === 'win32' ? 'adb.exe' : 'adb')

/** Under which Google's tools for a computer are kept; nothing where there are none for it. */
export function platformToolsKey(platform: NodeJS.Platform, arch: string): string | undefined {
  const key = `${platform}-${arch}`
  // A plain lookup would also find names that every object inherits. `linux-arm64` is not in the
  // table and gives undefined.
  return Object.hasOwn(DOWNLOADS, key) ? key : undefined
}

/** The downloaded tools. */
export const platformToolsIn = (userDataDir: string): string => path.join(userDataDir, 'platform-tools')

export async function arePlatformToolsPrepared(userDataDir: string): Promise<boolean> {
  const key = platformToolsKey(process.platform, process.arch)
  return key !== undefined && isReachable(path.join(platformToolsIn(userDataDir), key))
}

export interface PrepareOptions {
  readonly folder: string
  readonly key: string
  readonly fetch: typeof globalThis.fetch
  readonly downloads?: Readonly<Record<string, Download>>
}

/** Downloads the tools, and puts those here that have the right digest. */
export async function preparePlatformTools({
  folder,
  key,
  fetch,
  downloads = DOWNLOADS,
}: PrepareOptions): Promise<void> {
  const download = downloads[key]
  if (!download) throw new AndroidDriverError('ANDROID_DRIVER_ERROR', `There is no adb to download for ${key}`)
  const archive = await downloadPlatformToolsZip(download.address, fetch)
  // Compared before anything is unpacked or removed, so a mismatch leaves tools from an earlier
  // run in place.
  if (createHash('sha1').update(archive).digest('hex') !== download.sha1) {
    throw new AndroidDriverError(
      'ANDROID_DRIVER_ERROR',
      'The downloaded Android platform-tools are not the published ones',
    )
  }
  const target = path.join(folder, key)
  const unfinished = `${target}.new`
  // What an interrupted run left behind would otherwise be renamed into place along with the new
  // files.
  await fs.rm(unfinished, { recursive: true, force: true })
  await fs.mkdir(unfinished, { recursive: true, mode: 0o700 })
  for (const { name, read } of listZip(archive)) {
    if (!WANTED.test(name)) continue
    const bytes = await read(MAX_UNPACKED_BYTES)
    // Names in a zip archive have forward slashes on Windows too, hence `posix`.
    // `platform-tools/adb` becomes `adb` right in the folder, with the mode that lets it be run.
    await fs.writeFile(path.join(unfinished, path.posix.basename(name)), bytes, { mode: 0o755 })
  }
  // A folder can't be renamed onto one that has files in it, so the old one goes first. Both lie
  // in the same parent folder, which keeps the rename within one file system.
  await fs.rm(target, { recursive: true, force: true })
  await fs.rename(unfinished, target)
}

export async function downloadPlatformToolsZip(
  address: string,
  fetch: typeof globalThis.fetch,
  timeoutMs = DOWNLOAD_MS,
): Promise<Buffer> {
  const fail = (text: string, cause?: unknown) =>
    new AndroidDriverError('ANDROID_DRIVER_ERROR', `Android platform-tools download ${text}`, { cause })
  // One time limit covers both the request and the reading of the body.
  const signal = AbortSignal.timeout(timeoutMs)
  try {
    const response = await fetch(address, { signal })
    if (!response.ok) {
      // The body is not going to be read, and cancelling it lets go of the connection.
      await response.body?.cancel()
      throw fail(`failed HTTP ${response.status}`)
    }
    return await readBoundedBytes(response, MAX_DOWNLOAD_BYTES, () => fail('is too large'))
  } catch (error) {
    // The order matters: errors made by `fail` above pass unchanged, then the signal tells a
    // timeout from other failures, whatever error the aborted request raised.
    if (error instanceof AndroidDriverError) throw error
    if (signal.aborted) throw fail(`timed out after ${timeoutMs}ms`, error)
    throw fail(`failed: ${errorText(error)}`, error)
  }
}
