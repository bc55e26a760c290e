/*
 * Turns the text of a package command into an action and a source, carries it out through
 * PiPackages and answers with a receipt as text. The two readers only parse, and answer undefined
 * for what they don't recognise. Failures that PiPackages returns become receipts too, while
 * errors it throws pass on to the caller.
 */
import type { PiPackage, PiPackageResult } from '@marnu/maker-shared/channels'
import type { HostText } from '../../../foundation/types'
import type { PiPackages } from '.'
import { type PackageOutcome, writeReceipt } from './receipts'

interface PackageCommand {
  readonly action: 'install' | 'update' | 'remove' | 'list'
  /** Empty for all packages. */
  readonly source: string
}

const ACTIONS = { install: 'install', add: 'install', update: 'update', remove: 'remove', uninstall: 'remove' } as const

/** Reads what stands behind "/pi". No shell sees it, so a name is a name, whatever is in it. */
export function readPackageCommand(args: string): PackageCommand | undefined {
  const [, word = '', rest = ''] = /^(\S+)(?:\s+(\S.*))?$/.exec(args.trim()) ?? []
  const source = /^(["'])(.*)\1$/.exec(rest)?.[2] ?? rest
  if (word === 'list') return source ? undefined : { action: 'list', source }
  // Must come before the lookup of actions: otherwise "update --all" would be an update of a
  // package called "--all".
  if (ALL.test(args.trim())) return { action: 'update', source: '' }
  // Searching the entries, not indexing the object, keeps a word like "constructor" from finding
  // something inherited.
  const action = Object.entries(ACTIONS).find(([name]) => name === word)?.[1]
  return action && source ? { action, source } : undefined
}

/** As pi itself takes them in a terminal. */
const ALL = /^(?:update(?:\s+(?:all|--all|--extensions))?|all|extensions)$/
const ABOUT_PI = /^(?:(?:update\s+)?(?:--)?(self|pi|models)(?:\s+--force)?|(?:--)?(version)|-v)$/

/** What the app does for pi by itself, so that there is only something to say. */
export function readQuestionAboutPi(args: string): 'version' | 'models' | undefined {
  const [found, about] = ABOUT_PI.exec(args.trim()) ?? []
  // "-v" matches without filling a group, so the whole match decides whether this was a question
  // at all. "update models --force" gives "models".
  return found === undefined ? undefined : about === 'models' ? 'models' : 'version'
}

/** Does what was asked for, and says in words and facts what has come of it. */
export async function runPackageCommand(
  packages: PiPackages,
  { action, source }: PackageCommand,
  workingDir: string,
  text: HostText,
): Promise<string> {
  const receipt = (headline: string, outcome: PackageOutcome) => writeReceipt(headline, action, source, outcome)
  const refuse = (outcome: Extract<PiPackageResult, { ok: false }>) =>
    receipt(text(`settings.piPackages.failure.${outcome.failure}`), outcome)

  if (action === 'list') {
    const found = await packages.list()
    const names = found.map(({ name }) => name).join(', ')
    const headline = names ? text('settings.piPackages.receipt.list', { names }) : text('settings.piPackages.empty')
    return receipt(headline, { ok: true, packages: found })
  }
  if (action === 'update' && !source) return updateAll(packages, text)
  if (action === 'install') {
    const result = await packages.install(source, workingDir)
    return result.ok ? receipt(headlineOf(result.package, 'added', text), result) : refuse(result)
  }
  // Both remove and update work by id, so the text is first matched to an installed package. Its
  // description is also needed afterwards, for the name and for comparing fingerprints.
  const known = await packages.find(source, workingDir)
  if (!known) return refuse({ ok: false, failure: 'package-not-found' })
  if (action === 'remove') {
    await packages.remove(known.id)
    const headline = text('settings.piPackages.receipt.removed', { name: known.name })
    return receipt(headline, { ok: true, package: { ...known, isEnabled: false } })
  }
  const result = await packages.update(known.id)
  return result.ok ? receipt(updatedHeadline(known, result, text), result) : refuse(result)
}

async function updateAll(packages: PiPackages, text: HostText): Promise<string> {
  const lines: string[] = []
  // One after the other. A package that fails adds its own line, and the rest still get their
  // turn.
  for (const known of await packages.list()) {
    const result = await packages.update(known.id)
    const { name } = known
    lines.push(
      result.ok
        ? updatedHeadline(known, result, text)
        : `${name}: ${text(`settings.piPackages.failure.${result.failure}`)}`,
    )
  }
  const headline = lines.join('\n\n') || text('settings.piPackages.empty')
  return writeReceipt(headline, 'update', '', { ok: true, packages: await packages.list() })
}

/**
 * An update can succeed without changing a file: equal fingerprints before and after count as up
 * to date.
 */
const updatedHeadline = (known: PiPackage, { package: now }: Updated, text: HostText) =>
  headlineOf(now, now.fingerprint === known.fingerprint ? 'upToDate' : 'updated', text)

type Updated = Extract<PiPackageResult, { ok: true }>

function headlineOf({ name, approval }: PiPackage, done: 'added' | 'updated' | 'upToDate', text: HostText): string {
  // Waiting for approval outweighs what was done: a package just added whose approval is "needed"
  // gets the waiting text, not the one for "added".
  const isWaiting = approval === 'needed' || approval === 'changed'
  return text(isWaiting ? 'settings.piPackages.receipt.waits' : `settings.piPackages.${done}`, { name })
}
