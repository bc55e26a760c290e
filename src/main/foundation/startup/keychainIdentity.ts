import fs from 'node:fs'
import path from 'node:path'
import { BRAND_IDENTITY } from '@marnu/maker-shared/brandIdentity'
import { createExclusiveFileSync } from '../atomicFiles'
import { errorCode } from '../errorCode'

// Secrets lie in the system's key store under the application's name. A profile keeps the name it began with, which
// the file "keychain-identity" holds.

const MARKER_FILE = 'keychain-identity'
const DEFAULT_NAME = BRAND_IDENTITY.executableName
const DEVELOPMENT_NAME = BRAND_IDENTITY.executableNameByRegion.dev

export type KeychainDecision =
  | { readonly kind: 'keep-default' }
  | { readonly kind: 'rename'; readonly appName: string }
  | { readonly kind: 'abort'; readonly reason: string }

export type MarkerReading =
  { readonly kind: 'absent' } | { readonly kind: 'unreadable' } | { readonly kind: 'present'; readonly text: string }

export interface KeychainProfile {
  readMarker(): MarkerReading
  holdsData(): boolean
  /** Writes the name and a line feed, unless there is a marker. */
  claimMarker(name: string): 'claimed' | 'exists' | 'failed'
  /** Makes the marker durable. */
  flush(): boolean
}

export interface KeychainQuestion {
  readonly packaged: boolean
  readonly isolated: boolean
  readonly profile: KeychainProfile
}

export function resolveDevKeychainDecision({ packaged, isolated, profile }: KeychainQuestion): KeychainDecision {
  if (packaged) return { kind: 'keep-default' }
  const known = interpretMarker(profile)
  if (known) return known
  // A profile from before the marker keeps the default name. The marker is read again: another process may have begun.
  if (profile.holdsData()) return interpretMarker(profile) ?? { kind: 'keep-default' }
  const desired = isolated ? DEVELOPMENT_NAME : DEFAULT_NAME
  const claim = profile.claimMarker(desired)
  if (claim === 'claimed') return decisionFor(desired)
  if (claim === 'exists') return interpretMarker(profile) ?? abort('认领竞态后身份标记消失')
  return abort('身份标记认领失败(非竞态)')
}

function interpretMarker(profile: KeychainProfile): KeychainDecision | undefined {
  const marker = profile.readMarker()
  if (marker.kind === 'absent') return undefined
  if (marker.kind === 'unreadable') return abort('身份标记读取失败(非 ENOENT)')
  const { text } = marker
  const name = /^([\s\S]*?)\r?\n$/.exec(text)?.[1]
  if (name !== DEFAULT_NAME && name !== DEVELOPMENT_NAME) {
    const ending = text.endsWith('\n') ? '有' : '无'
    return abort(`身份标记内容不可识别(${Buffer.byteLength(text)} 字节,${ending}终止换行)`)
  }
  return profile.flush() ? decisionFor(name) : abort('身份标记持久化确认失败')
}

function decisionFor(name: string): KeychainDecision {
  return name === DEVELOPMENT_NAME ? { kind: 'rename', appName: name } : { kind: 'keep-default' }
}

function abort(reason: string): KeychainDecision {
  return { kind: 'abort', reason }
}

/** What every start leaves in a new profile before the decision is made. */
const NO_DATA = ['logs', 'diagnostics', 'crash-dumps', 'dev-instance.json']

/** The marker in a user-data directory. `ignoredNames` are further entries that don't count as the user's data. */
export function createKeychainProfile(userDataDir: string, ignoredNames: readonly string[] = []): KeychainProfile {
  const marker = path.join(userDataDir, MARKER_FILE)
  const ignored = new Set([...NO_DATA, ...ignoredNames])
  return {
    readMarker() {
      try {
        return { kind: 'present', text: fs.readFileSync(marker, 'utf8') }
      } catch (error) {
        return { kind: errorCode(error) === 'ENOENT' ? 'absent' : 'unreadable' }
      }
    },
    holdsData() {
      try {
        return fs.readdirSync(userDataDir).some((name) => !ignored.has(name) && !name.startsWith(MARKER_FILE))
      } catch (error) {
        return errorCode(error) !== 'ENOENT'
      }
    },
    claimMarker(name) {
      try {
        return createExclusiveFileSync(marker, `${name}\n`) === 'created' ? 'claimed' : 'exists'
      } catch {
        return 'failed'
      }
    },
    flush: () => flushDirectory(userDataDir),
  }
}

function flushDirectory(directory: string): boolean {
  if (process.platform === 'win32') return true // Windows has no such call and needs none.
  try {
    const handle = fs.openSync(directory, 'r')
    try {
      fs.fsyncSync(handle)
    } finally {
      fs.closeSync(handle)
    }
    return true
  } catch {
    return false
  }
}
