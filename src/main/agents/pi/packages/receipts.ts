import path from 'node:path'
import type { PiPackage, PiPackageFailure } from '@marnu/maker-shared/channels'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'

/** What has come of a command about packages. */
export type PackageOutcome =
  | { readonly ok: true; readonly package: PiPackage }
  | { readonly ok: true; readonly packages: readonly PiPackage[] }
  | { readonly ok: false; readonly failure: PiPackageFailure; readonly detail?: string }

const MAX_LIST = 6000
const MAX_ERROR = 1000

/**
 * A command and its outcome for the conversation, which other agents may read, too: a sentence for the user and the facts
 * behind it. It names neither logins nor the folders of this computer.
 */
export function writeReceipt(headline: string, action: string, source: string, outcome: PackageOutcome): string {
  const command = ['pi', action, publicSource(source)].filter(Boolean).join(' ')
  const facts = JSON.stringify({ command, receipt: factsOf(outcome, source) })
  return `${headline}\n\n\`\`\`json\n${facts.replaceAll('`', '\\u0060')}\n\`\`\``
}

function factsOf(outcome: PackageOutcome, source: string) {
  if (!outcome.ok) {
    const { failure: failureCode, detail = '' } = outcome
    const error = redactSensitiveText(source ? detail.replaceAll(source, publicSource(source)) : detail)
    const outputTruncated = error.length > MAX_ERROR
    return { ok: false, failureCode, ...(error && { error: error.slice(0, MAX_ERROR), outputTruncated }) }
  }
  if ('package' in outcome) return { ok: true, result: summaryOf(outcome.package) }
  return { ok: true, ...shorten(outcome.packages.map(summaryOf)) }
}

const summaryOf = ({ name, version, source, isEnabled, approval }: PiPackage) => ({
  name,
  version,
  source: publicSource(source),
  isEnabled,
  approval,
})

/** Whole entries, as many as there is room for. */
function shorten(packages: readonly ReturnType<typeof summaryOf>[]) {
  let length = 2
  const shown = packages.filter((entry) => {
    length += JSON.stringify(entry).length + 1
    return length <= MAX_LIST
  })
  const omittedPackages = packages.length - shown.length
  if (!omittedPackages) return { packages: shown }
  const totalPackages = packages.length
  return {
    packages: shown,
    outputTruncated: true,
    totalPackages,
    omittedPackages,
    detailsOmitted: 'receipt-size-limit',
  }
}

/** The source as anybody may see it. */
export function publicSource(source: string): string {
  const file = source.replace(/^file:/i, '')
  if (path.isAbsolute(file) || path.win32.isAbsolute(file)) return path.win32.basename(file) || 'folder'
  const [, prefix = '', address = ''] = /^((?:git:(?!\/\/)|npm:)?)(.*)$/is.exec(source) ?? []
  const [scheme] = /^[a-z][a-z\d+.-]*:\/\//i.exec(address) ?? []
  // A password can hold any sign, so all up to the last "@" may belong to it.
  if (!scheme) {
    const hasPassword = /^[^@/:]*:/.test(address) && address.lastIndexOf('@') > address.indexOf(':')
    return prefix + (hasPassword ? address.slice(address.lastIndexOf('@') + 1) : address).replace(/[?#].*$/s, '')
  }
  try {
    const { protocol, host, pathname } = new URL(address)
    return `${prefix}${protocol}//${host}${pathname}`
  } catch {
    return `${prefix}${scheme}[redacted-source]`
  }
}
