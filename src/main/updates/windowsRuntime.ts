import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { isRecord, parseJson } from '@marnu/maker-shared/records'
import type { PackageDigest } from './installer/packageDigest'

/** Libraries of the system that the updater needs, and that a fresh Windows can lack. */
export const WINDOWS_UPDATER_RUNTIME_FILES = ['vcruntime140.dll', 'vcruntime140_1.dll', 'msvcp140.dll'] as const
export const RUNTIME_MISSING = 'updater_runtime_missing'
const LIST_FILE = 'files.json'

export interface RuntimeFile extends PackageDigest {
  readonly name: string
}

/** Where a release for Windows carries a copy of them. */
export const bundledRuntimeFolder = (resourcesDir: string): string => path.join(resourcesDir, 'windowsUpdater')

/** Throws where the file is not the listed one. */
export function validateRuntimeFile(directory: string, { name, size, sha256 }: RuntimeFile): void {
  const file = path.join(directory, name)
  const status = fs.lstatSync(file, { throwIfNoEntry: false })
  const actual = status?.isFile() ? status.size : 'not a file'
  if (actual !== size) throw new Error(`${name} size mismatch: expected ${size}, got ${actual}`)
  const found = createHash('sha256').update(fs.readFileSync(file)).digest('hex')
  const expected = sha256.toLowerCase()
  if (found !== expected) throw new Error(`${name} sha256 mismatch: expected ${expected}, got ${found}`)
}

/** The list of the copy when all of it is sound. */
function readBundledRuntime(resourcesDir: string): readonly RuntimeFile[] | null {
  const folder = bundledRuntimeFolder(resourcesDir)
  try {
    const list = parseJson(fs.readFileSync(path.join(folder, LIST_FILE), 'utf8'))
    const files = (Array.isArray(list) ? list : []).filter(isRuntimeFile)
    if (!WINDOWS_UPDATER_RUNTIME_FILES.every((wanted) => files.some(({ name }) => name === wanted))) return null
    for (const file of files) validateRuntimeFile(folder, file)
    return files
  } catch {
    return null // what can't be verified is never used
  }
}

const isRuntimeFile = (value: unknown): value is RuntimeFile =>
  isRecord(value) &&
  WINDOWS_UPDATER_RUNTIME_FILES.some((name) => name === value.name) &&
  typeof value.size === 'number' &&
  typeof value.sha256 === 'string'

interface Prerequisites {
  readonly isSatisfied: boolean
  readonly missing: readonly string[]
}

/** Without a system root nothing of the system's own counts. */
export function checkWindowsUpdaterPrerequisites(
  systemRoot: string | undefined,
  resourcesDir: string | null,
): Prerequisites {
  if (resourcesDir && readBundledRuntime(resourcesDir)) return { isSatisfied: true, missing: [] }
  const missing = WINDOWS_UPDATER_RUNTIME_FILES.filter((name) => {
    const file = systemRoot && path.join(systemRoot, 'System32', name)
    return !file || !fs.statSync(file, { throwIfNoEntry: false })?.size
  })
  return { isSatisfied: !missing.length, missing }
}

/**
 * Puts the copy where the updater looks first. "fallback-safe": there is none, so that the system's own are used. "blocked":
 * a part of it lies there and can't be taken away.
 */
export function stageBundledWindowsUpdaterRuntime(
  resourcesDir: string,
  targetDir: string,
): 'staged' | 'fallback-safe' | 'blocked' {
  const files = readBundledRuntime(resourcesDir)
  if (!files) return 'fallback-safe'
  try {
    fs.mkdirSync(targetDir, { recursive: true })
    for (const file of files) {
      fs.copyFileSync(path.join(bundledRuntimeFolder(resourcesDir), file.name), path.join(targetDir, file.name))
      validateRuntimeFile(targetDir, file)
    }
    return 'staged'
  } catch {
    const left = WINDOWS_UPDATER_RUNTIME_FILES.filter((name) => !isRemoved(path.join(targetDir, name)))
    return left.length ? 'blocked' : 'fallback-safe'
  }
}

function isRemoved(file: string): boolean {
  try {
    fs.rmSync(file, { force: true })
    return !fs.existsSync(file)
  } catch {
    return false
  }
}
