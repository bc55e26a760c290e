/*
 * Turns raw bytes into a checked list of version ranges and answers whether one version of the app
 * falls into one of them. The bytes pass a size limit, JSON parsing, a check of the fields and
 * last the signature; a failed check throws a `ManifestError` with its code, so nothing half
 * checked is returned. Expiry is left out there and counts only when the decision is worked out,
 * against the time that the caller hands in. Nothing is kept between calls.
 */
import { type KeyObject, verify } from 'node:crypto'
import { isRecord, type JsonRecord, parseJson } from '@marnu/maker-shared/records'
import semver, { type SemVer } from 'semver'
import { canonicalJson } from './canonicalJson'

// The makers can switch the connection to WeChat off for versions of the app that the service takes no more, or that harm
// its users. A manifest can do nothing else, and whatever is doubtful about it leaves the connection on.

export const WECHAT_COMPATIBILITY_MANIFEST_MAX_BYTES = 64 * 1024
const MAX_RULES = 64
/**
 * A manifest stamped up to ten minutes after the local clock still passes, so a computer whose
 * clock is a little slow can take a fresh one.
 */
const MAX_CLOCK_SKEW_MS = 10 * 60_000

/**
 * Both ends belong to the range and may be the same version.
 */
export interface CompatibilityRule {
  readonly minVersion: string
  readonly maxVersion: string
  readonly action: 'disable'
  readonly reason: string
  readonly helpUrl?: string
}

/**
 * Times are in milliseconds. `sequence` is only checked to be 1 or more here: comparing it with
 * that of an earlier manifest is up to the caller.
 */
export interface CompatibilityManifest {
  readonly schemaVersion: 1
  readonly sequence: number
  readonly generatedAt: number
  readonly expiresAt: number
  readonly rules: readonly CompatibilityRule[]
  /** Ed25519 over all the rest, in Base64. */
  readonly signature: string
}

export interface CompatibilityDecision {
  readonly disabled: boolean
  /** Of the manifest that says so. */
  readonly sequence: number
  readonly reasonCode?: string
  readonly helpUrl?: string
}

/** Its message is the code. */
export class ManifestError extends Error {
  override readonly name = 'ManifestError'
}

function refuse(code: string): never {
  throw new ManifestError(code)
}

/** One that has expired is sound all the same. */
export function parseAndVerifyWechatCompatibilityManifest(
  bytes: Uint8Array,
  publicKey: KeyObject,
  trustedHelpPrefixes: readonly string[],
  now: number,
): CompatibilityManifest {
  if (bytes.length > WECHAT_COMPATIBILITY_MANIFEST_MAX_BYTES) refuse('MANIFEST_TOO_LARGE')
  // With `null` as its algorithm, `verify` goes by the type of the key, so another type has to be
  // refused before it.
  if (publicKey.asymmetricKeyType !== 'ed25519') refuse('PUBLIC_KEY_INVALID')
  const value = parseJson(Buffer.from(bytes).toString('utf8'))
  if (value === undefined) refuse('MANIFEST_JSON_INVALID')
  // This comes before the signature because the signed text is built anew from the checked fields.
  // Layout and key order of the file therefore don't matter, and an extra key has to be refused
  // rather than dropped.
  const manifest = validateManifest(value, trustedHelpPrefixes)
  if (manifest.generatedAt > now + MAX_CLOCK_SKEW_MS) refuse('GENERATED_AT_IN_FUTURE')
  const { signature, ...signed } = manifest
  const mark = Buffer.from(signature, 'base64')
  // Node's decoder skips foreign characters and takes missing padding. Encoding the bytes again
  // and comparing leaves one spelling for each signature.
  const isSound =
    mark.toString('base64') === signature && verify(null, Buffer.from(canonicalJson(signed)), publicKey, mark)
  return isSound ? manifest : refuse('SIGNATURE_INVALID')
}

const MANIFEST_KEYS = ['schemaVersion', 'sequence', 'generatedAt', 'expiresAt', 'rules', 'signature']

export function validateManifest(value: unknown, trustedHelpPrefixes: readonly string[]): CompatibilityManifest {
  if (!isRecord(value) || !hasKeys(value, MANIFEST_KEYS)) return refuse('MANIFEST_SHAPE_INVALID')
  const { schemaVersion, sequence, generatedAt, expiresAt, rules, signature } = value
  if (schemaVersion !== 1) return refuse('SCHEMA_VERSION_UNSUPPORTED')
  if (!isInteger(sequence, 1)) return refuse('SEQUENCE_INVALID')
  if (!isInteger(generatedAt, 0)) return refuse('GENERATED_AT_INVALID')
  if (!isInteger(expiresAt, 1)) return refuse('EXPIRES_AT_INVALID')
  // Equal times are refused, too: a manifest has to be valid for at least a millisecond.
  if (expiresAt <= generatedAt) return refuse('EXPIRY_RANGE_INVALID')
  if (!Array.isArray(rules) || rules.length > MAX_RULES) return refuse('RULES_INVALID')
  const validated = rules.map((rule) => validateRule(rule, trustedHelpPrefixes))
  if (typeof signature !== 'string') return refuse('SIGNATURE_INVALID')
  return { schemaVersion, sequence, generatedAt, expiresAt, rules: validated, signature }
}

const RULE_KEYS = ['minVersion', 'maxVersion', 'action', 'reason']
/**
 * One to 64 characters, with a letter or digit at both ends: "a" passes without the optional
 * group, and 1 + 62 + 1 makes the longest.
 */
const REASON = /^[a-z\d](?:[a-z\d._-]{0,62}[a-z\d])?$/

export function validateRule(value: unknown, trustedHelpPrefixes: readonly string[]): CompatibilityRule {
  if (!isRecord(value) || !hasKeys(value, RULE_KEYS, 'helpUrl')) return refuse('RULE_INVALID')
  const { minVersion, maxVersion, action, reason, helpUrl } = value
  if (typeof minVersion !== 'string' || typeof maxVersion !== 'string') return refuse('VERSION_RANGE_INVALID')
  const [lowest, highest] = [parseVersion(minVersion), parseVersion(maxVersion)]
  if (!lowest || !highest || semver.gt(lowest, highest)) return refuse('VERSION_RANGE_INVALID')
  if (action !== 'disable') return refuse('ACTION_INVALID')
  if (typeof reason !== 'string' || !REASON.test(reason)) return refuse('REASON_INVALID')
  const rule = { minVersion, maxVersion, action, reason } as const
  // Asks for the key and not for a value, so a `helpUrl` of null is refused instead of being taken
  // as left out.
  if (!Object.hasOwn(value, 'helpUrl')) return rule
  if (typeof helpUrl !== 'string' || !isTrustedHelpUrl(helpUrl, trustedHelpPrefixes)) return refuse('HELP_URL_INVALID')
  return { ...rule, helpUrl }
}

function hasKeys(value: JsonRecord, required: readonly string[], optional?: string): boolean {
  const allowed = optional === undefined ? required : [...required, optional]
  const keys = Object.keys(value)
  return required.every((key) => Object.hasOwn(value, key)) && keys.every((key) => allowed.includes(key))
}

const isInteger = (value: unknown, minimum: number): value is number =>
  Number.isSafeInteger(value) && Number(value) >= minimum

/** Only pages of the makers: the user is led there. */
export function isTrustedHelpUrl(text: string, trustedPrefixes: readonly string[]): boolean {
  const address = parseHelpAddress(text)
  if (!address) return false
  for (const trusted of trustedPrefixes) {
    const prefix = parseHelpAddress(trusted)
    if (!prefix) return false
    // The slash at the end keeps neighbours out: "/help" becomes "/help/", which "/help/wechat"
    // starts with and "/helpdesk" doesn't.
    const folder = prefix.pathname.endsWith('/') ? prefix.pathname : `${prefix.pathname}/`
    const isBelow = address.pathname === prefix.pathname || address.pathname.startsWith(folder)
    if (address.origin === prefix.origin && isBelow) return true
  }
  return false
}

function parseHelpAddress(text: string): URL | undefined {
  const address = URL.parse(text)
  // An empty query or fragment is gone after parsing.
  const isPlain = address?.protocol === 'https:' && !address.username && !address.password && !/[?#]/.test(text)
  // Parsing resolves ".." but leaves an encoded slash or backslash as it is, so "/help/..%2Fx"
  // would still seem to lie below "/help/".
  return address && isPlain && !/%(?:2f|5c)/i.test(address.pathname) ? address : undefined
}

export function evaluateWechatCompatibilityManifest(
  { sequence, expiresAt, rules }: CompatibilityManifest,
  appVersion: string,
  now: number,
): CompatibilityDecision {
  const version = parseVersion(appVersion)
  // At `expiresAt` itself the manifest no longer counts. A version that can't be read matches no
  // rule, and of several that match, the first gives the reason.
  const rule = version && now < expiresAt ? rules.find((one) => isInRange(version, one)) : undefined
  if (!rule) return { disabled: false, sequence }
  return { disabled: true, sequence, reasonCode: rule.reason, ...(rule.helpUrl && { helpUrl: rule.helpUrl }) }
}

/**
 * Compares by plain order, so prereleases count: 1.2.3-beta.2 lies between 1.2.3-beta.1 and 1.2.3.
 * The range syntax of the package would leave out many of them.
 */
const isInRange = (version: SemVer, { minVersion, maxVersion }: CompatibilityRule): boolean =>
  semver.gte(version, minVersion) && semver.lte(version, maxVersion)

/** Exactly as the standard writes versions: the package also takes "v1.2.3". */
export const parseVersion = (text: string): SemVer | null => (/^\d\S*$/.test(text) ? semver.parse(text) : null)
