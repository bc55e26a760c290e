import type { PiRuntimeRequirement } from '@marnu/maker-shared/channels'
import { isRecord, type JsonRecord, textOf } from '@marnu/maker-shared/records'
import semver from 'semver'

const PARTS = ['pi-ai', 'pi-agent-core', 'pi-coding-agent', 'pi-tui']
const RUNTIME_PACKAGES = PARTS.map((part) => `@earendil-works/${part}`)
/** The names of the same packages until pi moved. */
const LEGACY_RUNTIME_PACKAGES = PARTS.map((part) => `@mariozechner/${part}`)

/** What a package says of the pi that it needs. Nothing about what is met for sure. */
export function findUnmetRequirements(manifest: JsonRecord, currentVersion?: string): readonly PiRuntimeRequirement[] {
  const declared = [manifest.dependencies, manifest.peerDependencies].filter(isRecord)
  const rangeOf = (name: string) => declared.map((ranges) => textOf(ranges[name])?.trim()).find(Boolean)
  return [...RUNTIME_PACKAGES, ...LEGACY_RUNTIME_PACKAGES].flatMap((packageName) => {
    const range = rangeOf(packageName)
    if (!range) return []
    const requirement = { packageName, range, ...(currentVersion && { currentVersion }) }
    if (LEGACY_RUNTIME_PACKAGES.includes(packageName)) {
      return { ...requirement, compatible: false, reason: 'legacy-runtime-package' as const }
    }
    const isKnown = semver.valid(currentVersion) !== null && semver.validRange(range) !== null
    const compatible = isKnown ? semver.satisfies(String(currentVersion), range, { includePrerelease: true }) : null
    return compatible ? [] : { ...requirement, compatible }
  })
}
