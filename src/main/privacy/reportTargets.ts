/*
 * Turns three environment variables into the places for log uploads, usage reports and legal
 * documents. Each is read by itself and handed to a parser that gives back a usable value or null,
 * so a bad setting switches off its own part and leaves the others alone. The parsers share
 * trimmedTexts, which reduces the JSON to trimmed strings before they check it.
 */
import type { LegalDocument, UsageReporting } from '@marnu/maker-shared/channels'
import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { isSafeUrl } from '@marnu/model-providers/addresses'
import { createLogger } from '../foundation/logger'

// Where reports go: settings, since no service of the makers is part of the app. The start reads them, so this file needs
// nothing else of the reports.

export interface LogUploadTarget {
  readonly region: string
  readonly project: string
  readonly logstore: string
  readonly endpointHost: string
}

export interface UsageTarget {
  readonly address: string
  readonly appId: string
  /** As PEM. Without key and version the reports are sent as they are. */
  readonly publicKey?: string
  readonly keyVersion?: string
  /** For the page's part of it. */
  readonly reporting: UsageReporting
}

export interface ReportTargets {
  readonly logs: LogUploadTarget | null
  readonly usage: UsageTarget | null
  readonly documents: readonly LegalDocument[]
}

type Environment = Readonly<Record<string, string | undefined>>

export function readReportTargets(env: Environment): ReportTargets {
  // A blank variable counts as unset and gives null without a word. Text that the parser refuses
  // gives null too, but with a warning, which holds the name and not the value.
  const read = <T>(name: string, parse: (text: string) => T | null): T | null => {
    const text = env[name]?.trim()
    const parsed = text ? parse(text) : null
    if (text && !parsed) createLogger('privacy').warn('this setting is not understood and counts for nothing', { name })
    return parsed
  }
  return {
    logs: read('TOVRA_LOG_TARGET', parseInjectedTarget),
    usage: read('TOVRA_ANALYTICS', parseUsageTarget),
    documents: read('TOVRA_LEGAL_DOCUMENTS', parseDocuments) ?? [],
  }
}

/** Such as "cn-hangzhou.log.aliyuncs.com": the project becomes a name below it. */
const ENDPOINT_HOST = /^[a-z0-9][a-z0-9-]{0,62}\.log\.aliyuncs\.com$/
/**
 * Takes 3 to 63 characters with a letter or digit at both ends. Neither slash nor dot fits, so
 * a/../b can't be a project.
 */
const SERVICE_NAME = /^[a-z0-9][a-z0-9_-]{1,61}[a-z0-9]$/

/** Null for everything that isn't a whole target. */
export function parseInjectedTarget(text: string): LogUploadTarget | null {
  const { region, project, logstore, endpointHost } = trimmedTexts(parseJsonRecord(text))
  if (!region || !project || !logstore || !endpointHost) return null
  const isSound = ENDPOINT_HOST.test(endpointHost) && SERVICE_NAME.test(project) && SERVICE_NAME.test(logstore)
  return isSound ? { region, project, logstore, endpointHost } : null
}

function parseUsageTarget(text: string): UsageTarget | null {
  const given = parseJsonRecord(text)
  const { address, appId, publicKey, keyVersion, persistence = 'localStorage' } = trimmedTexts(given)
  if (!address || !appId || !isSafeUrl(address)) return null
  // The flags come from the raw JSON, because trimmedTexts drops booleans and lists. Only a real
  // true turns showLog on and only a real false turns crossSubDomain off.
  return {
    address,
    appId,
    ...(publicKey && { publicKey }),
    ...(keyVersion && { keyVersion }),
    reporting: {
      showLog: given?.showLog === true,
      crossSubDomain: given?.crossSubDomain !== false,
      persistence,
      linker: Array.isArray(given?.linker) ? given.linker : [],
    },
  }
}

function parseDocuments(text: string): readonly LegalDocument[] | null {
  const given = trimmedTexts(parseJsonRecord(text))
  // An address that is missing or refused costs only its own document. The setting counts as not
  // understood when none is left.
  const documents = (['privacyPolicy', 'termsOfUse'] as const).flatMap((kind) => {
    const address = given[kind]
    return address && isSafeUrl(address) ? [{ kind, address }] : []
  })
  return documents.length ? documents : null
}

/**
 * Numbers become text, so an appId of 42 arrives as "42". Values of other types vanish and look
 * missing to the callers.
 */
function trimmedTexts(given: JsonRecord | undefined): Readonly<Record<string, string>> {
  const entries = Object.entries(isRecord(given) ? given : {}).flatMap(([key, value]) =>
    typeof value === 'string' || typeof value === 'number' ? [[key, String(value).trim()] as const] : [],
  )
  return Object.fromEntries(entries)
}
