/*
 * Translates one progress record of a download into a phase and, where the record is about a
 * layer, that layer's byte counts. Faults are thrown before anything else is looked at.
 */
import type { PullPhase } from '@marnu/maker-shared/channels/localModels'
import type { JsonRecord } from '@marnu/maker-shared/records'
import type { PullStep } from '../types'

/** What a line of a download says; "success" ends it. Throws what the line reports as a fault. */
export function readPullLine(line: JsonRecord): PullStep | 'success' {
  const status = typeof line.status === 'string' ? line.status.toLowerCase() : ''
  if (typeof line.error === 'string') throw new Error(line.error)
  if (/error|fail/.test(status)) throw new Error(String(line.status))
  if (status === 'success') return status
  const { digest, total, completed = 0 } = line
  // Without a positive total there is nothing to measure, so such a line changes only the phase.
  const hasPart = typeof digest === 'string' && /^sha256:[\da-f]{64}$/.test(digest) && Number(total) > 0
  return {
    phase: phaseOf(status),
    ...(hasPart ? { part: { id: digest, total: Number(total), completed: Math.max(0, Number(completed) || 0) } } : {}),
  }
}

/**
 * Order and the double test matter: "writing manifest" also names the manifest, but lacks "pull"
 * and so becomes 'writing'.
 */
function phaseOf(status: string): PullPhase {
  if (status.includes('manifest') && status.includes('pull')) return 'manifest'
  if (status.includes('verifying')) return 'verifying'
  if (status.includes('writing') || status.includes('removing')) return 'writing'
  return 'downloading'
}
