import os from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import type { PiPackageFailure } from '@marnu/maker-shared/channels'

export interface PackageSource {
  readonly kind: 'npm' | 'git' | 'local'
  /** What pi is told. It never looks like an option, and no part of it leads out of a folder. */
  readonly source: string
  /** The same for every version of the package. */
  readonly identity: string
}

const MAX_LENGTH = 2000
const NPM_NAME = /^(?:@[a-z0-9_~][\w.~-]*\/)?[a-z0-9_~][\w.~-]*$/i
/** A version, a range of them or a tag. npm would also take addresses and folders here. */
const NPM_VERSION = /^[\w^~*][\w.^~*+-]*$/
const HOST = /^[a-z0-9](?:[a-z0-9.-]*[a-z0-9])?$/i
const SEGMENT = /^(?!\.+$)[\w.~+][\w.~+-]*$/
const GIT_REF = /^(?!.*\.\.)[\w][\w./+-]*$/
const GIT_ADDRESS = /^(?:git:|(?:https?|ssh):\/\/|git@)/i

/** Reads what the user asks for. A path that begins nowhere is taken from the folder, if there is one. */
export function readPackageSource(text: string, folder?: string): PackageSource | PiPackageFailure {
  const asked = text.trim()
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for.
  if (!asked || asked.length > MAX_LENGTH || asked.startsWith('-') || /[\0-\x1F\x7F]/.test(asked)) {
    return 'invalid-source'
  }
  if (GIT_ADDRESS.test(asked)) return readGitSource(asked.replace(/^git:(?!\/\/)/i, ''))
  if (isRelativeLocalPiPackageSource(asked)) return readRelativePath(withoutFilePrefix(asked), folder)
  if (path.isAbsolute(asked)) return localSource(asked)
  if (/^file:/i.test(asked)) return readFileAddress(asked)
  return readNpmSource(asked.replace(/^npm:/i, ''))
}

/** What a package calls itself can be any text, and is shown to people and agents. */
export const isPackageName = (name: unknown): name is string =>
  typeof name === 'string' && name.length <= 214 && NPM_NAME.test(name)

/** Of a source as it is stored. */
export const kindOf = (source: string): PackageSource['kind'] =>
  source.startsWith('npm:') ? 'npm' : source.startsWith('git:') ? 'git' : 'local'

/** Whether it is a path that means nothing without a folder to begin at. */
export function isRelativeLocalPiPackageSource(text: string): boolean {
  const source = text.trim()
  if (/^file:/i.test(source)) return /^file:(?!\/|\\\\|[a-z]:[\\/])./i.test(source)
  if (/^(?:\/|\\\\)/.test(source)) return false
  if (/^[a-z]:/i.test(source)) return !/^[a-z]:[\\/]/i.test(source)
  const isAddress = /^[a-z][a-z\d+.-]*:/i.test(source) || /^[^\s\\/@:]+@[^\s\\/@:]+:[^\s]+$/.test(source)
  const isScopedName = /^@[^\s\\/@]+\/[^\s\\/@]+(?:@[^\s\\/]+)?$/.test(source)
  return !isAddress && !isScopedName && /^\.\.?$|[\\/]/.test(source)
}

const withoutFilePrefix = (source: string) => source.replace(/^file:/i, '')

function readRelativePath(relative: string, folder: string | undefined): PackageSource | PiPackageFailure {
  const [drive] = /^[a-z]:/i.exec(relative) ?? []
  if (relative.startsWith('~/')) return localSource(path.join(os.homedir(), relative.slice(2)))
  // Where another drive stands is known to nobody.
  if (!folder || (drive && !folder.toLowerCase().startsWith(drive.toLowerCase()))) return 'relative-path'
  return localSource(path.resolve(folder, drive ? relative.slice(drive.length) : relative))
}

function readFileAddress(address: string): PackageSource | PiPackageFailure {
  try {
    return localSource(fileURLToPath(address))
  } catch {
    return 'invalid-source'
  }
}

function localSource(file: string): PackageSource {
  const source = path.resolve(file)
  return { kind: 'local', source, identity: `local:${source}` }
}

function readNpmSource(spec: string): PackageSource | PiPackageFailure {
  const at = spec.indexOf('@', 1)
  const name = at < 0 ? spec : spec.slice(0, at)
  const version = at < 0 ? undefined : spec.slice(at + 1)
  if (!NPM_NAME.test(name) || (version !== undefined && !NPM_VERSION.test(version))) return 'invalid-source'
  return { kind: 'npm', source: `npm:${spec}`, identity: `npm:${name}` }
}

function readGitSource(address: string): PackageSource | PiPackageFailure {
  const isShort = /^[^:@]+\//.test(address)
  const scp = /^git@([^:/]+):(.+)$/.exec(address)
  const url = scp ? undefined : parseUrl(isShort ? `https://${address}` : address)
  if (url && hasLogin(url)) return 'login-in-address'
  const host = scp?.[1] ?? url?.hostname ?? ''
  const [repository = '', ref, ...more] = (scp?.[2] ?? `${url?.pathname.slice(1)}${url?.hash ?? ''}`).split(/[@#]/)
  const segments = repository.split('/')
  const isFit = HOST.test(host) && segments.length > 1 && segments.every((segment) => SEGMENT.test(segment))
  if (!isFit || more.length || (ref !== undefined && !GIT_REF.test(ref))) return 'invalid-source'
  const place = `${host}/${repository.replace(/\.git$/, '')}`.toLowerCase()
  // Not every host's addresses may name a version after "#".
  return { kind: 'git', source: `git:${address.replace('#', '@')}`, identity: `git:${place}` }
}

function parseUrl(address: string): URL | undefined {
  try {
    const url = new URL(address)
    return /^(?:https?|ssh):$/.test(url.protocol) && /^(?:\w[\w.-]*)?$/.test(url.username) ? url : undefined
  } catch {
    return undefined
  }
}

/** It would be stored with the package and shown wherever that is named. Git knows better places for it. */
const hasLogin = ({ protocol, username, password, search }: URL) =>
  Boolean(password || search || (username && protocol !== 'ssh:'))
