import path from 'node:path'
import { adbName, platformToolsKey } from './platformTools'
import type { AndroidSettings } from './types'

export type AdbSource = 'custom' | 'env' | 'bundled' | 'prepared' | 'sdk' | 'path' | 'fallback'

export interface AdbCandidate {
  /** A path, or a name to be found on PATH. */
  readonly command: string
  readonly source: AdbSource
  /** The user has named it: no other one stands in for it. */
  readonly strict: boolean
}

/** What there is to know about a computer. */
export interface AdbPlaces {
  readonly platform: NodeJS.Platform
  readonly arch: string
  readonly home: string
  /** The app's own data, in which a download lies. */
  readonly preparedDir: string
  readonly resourcesDir: string
  /** What `TOVRA_ANDROID_ADB_PATH` says. Other programs don't get the app's variables. */
  readonly adbVariable?: string | undefined
  readonly env: Readonly<Record<string, string | undefined>>
}

/** Where adb may be, the best one first. */
export function getAdbCandidates(settings: AndroidSettings, places: AdbPlaces): readonly AdbCandidate[] {
  const custom = settings.adbPathOverride?.trim()
  if (custom) return [{ command: custom, source: 'custom', strict: true }]
  const named = places.adbVariable?.trim()
  if (named) return [{ command: named, source: 'env', strict: true }]
  const all = [...getBundledAdbCandidates(places), ...getPreparedAdbCandidates(places), ...getSdkAdbCandidates(places)]
  return all.filter(({ command }, index) => command && all.findIndex((one) => one.command === command) === index)
}

/** The copy that comes with the app. */
function getBundledAdbCandidates({ platform, arch, resourcesDir }: AdbPlaces): AdbCandidate[] {
  const key = platformToolsKey(platform, arch)
  if (!key) return []
  return [
    { command: path.join(resourcesDir, 'platform-tools', key, adbName(platform)), source: 'bundled', strict: false },
  ]
}

/** The copy that the app has downloaded. */
function getPreparedAdbCandidates({ platform, arch, preparedDir }: AdbPlaces): AdbCandidate[] {
  const key = platformToolsKey(platform, arch)
  return key ? [{ command: path.join(preparedDir, key, adbName(platform)), source: 'prepared', strict: false }] : []
}

function getSdkAdbCandidates({ platform, home, env }: Pick<AdbPlaces, 'platform' | 'home' | 'env'>) {
  const sdk = (...parts: string[]): AdbCandidate => ({ command: path.join(...parts), source: 'sdk', strict: false })
  const onPath = (command: string): AdbCandidate => ({ command, source: 'path', strict: false })
  if (platform === 'win32') {
    const folders = [env.LOCALAPPDATA, path.join(home, 'AppData', 'Local')]
    const found = folders.flatMap((folder) =>
      folder ? sdk(folder, 'Android', 'Sdk', 'platform-tools', 'adb.exe') : [],
    )
    return [...found, onPath('adb.exe'), onPath('adb')]
  }
  return [
    sdk(home, 'Library', 'Android', 'sdk', 'platform-tools', 'adb'),
    sdk(home, 'Android', 'Sdk', 'platform-tools', 'adb'),
    ...['/opt/homebrew/bin/adb', '/usr/local/bin/adb', 'adb'].map(onPath),
  ]
}
