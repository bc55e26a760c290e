import { createHash, randomUUID } from 'node:crypto'
import path from 'node:path'
import type { FolderProgram, InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'

/** What the user has said of the programs that folders bring along. Kept over restarts, for all agents. */
export interface FolderTrust {
  judge(folder: string, programs: readonly FolderProgram[]): FolderJudgement
  allow(folder: string, programs: readonly FolderProgram[]): void
  refuse(folder: string, programs: readonly FolderProgram[]): void
}

export interface FolderJudgement {
  /** "unknown": the user has to be asked. */
  readonly verdict: 'allowed' | 'refused' | 'unknown'
  readonly wasAllowedBefore: boolean
}

interface Answers {
  /** Hashes of what was shown. */
  readonly allowed: readonly string[]
  readonly refused: readonly string[]
}

const NO_ANSWERS: Answers = { allowed: [], refused: [] }
/** Whoever falls out is asked again. */
const MAX_FOLDERS = 2000
const MAX_HASHES = 2000

export function createFolderTrust(userDataDir: string): FolderTrust {
  const file = path.join(userDataDir, 'trusted-folders.json')
  const read = () => parseJsonRecord(readAtomicFileSync(file) ?? '{}') ?? {}

  function answersOf(folder: string): Answers {
    const stored = read()[folder]
    if (!isRecord(stored)) return NO_ANSWERS
    return { allowed: texts(stored.allowed), refused: texts(stored.refused) }
  }

  function remember(folder: string, answers: Answers): void {
    const { [folder]: _, ...others } = read()
    const kept = [...Object.entries(others), [folder, answers] as const].slice(-MAX_FOLDERS)
    atomicWriteFileSync(file, JSON.stringify(Object.fromEntries(kept)))
  }

  return {
    judge(folder, programs) {
      const { allowed, refused } = answersOf(folder)
      const unknown = programs.map(hashOf).filter((hash) => !allowed.includes(hash))
      const isRefused = unknown.every((hash) => refused.includes(hash))
      return {
        verdict: !unknown.length ? 'allowed' : isRefused ? 'refused' : 'unknown',
        wasAllowedBefore: allowed.length > 0,
      }
    },
    allow(folder, programs) {
      const { allowed, refused } = answersOf(folder)
      const hashes = programs.map(hashOf)
      remember(folder, {
        allowed: [...new Set([...allowed, ...hashes])].slice(-MAX_HASHES),
        refused: refused.filter((hash) => !hashes.includes(hash)),
      })
    },
    refuse(folder, programs) {
      remember(folder, { ...answersOf(folder), refused: programs.map(hashOf).slice(-MAX_HASHES) })
    },
  }
}

export interface FolderQuestion {
  readonly workingDir: string
  /** The folder under which the answer is kept. */
  readonly root: string
  readonly programs: readonly FolderProgram[]
  readonly wasAllowedBefore: boolean
}

/** Asks the user whether they may run. What nobody answers is a no for now, and asked again for the next process. */
export async function askForPrograms(
  trust: FolderTrust,
  { workingDir, root, programs, wasAllowedBefore }: FolderQuestion,
  ask: (request: InteractionRequest) => Promise<InteractionDecision>,
): Promise<boolean> {
  const answer = await ask({
    kind: 'folder_trust',
    requestId: randomUUID(),
    folder: workingDir,
    programs,
    hasChanged: wasAllowedBefore,
  })
  const isAllowed = 'behavior' in answer && answer.behavior === 'allow'
  const isDismissed = 'reason' in answer
  if (isAllowed) trust.allow(root, programs)
  else if (!isDismissed) trust.refuse(root, programs)
  return isAllowed
}

/** The same command in another file is nothing new. */
const hashOf = ({ kind, name, command }: FolderProgram) =>
  createHash('sha256')
    .update(JSON.stringify([kind, name, command]))
    .digest('base64url')

const texts = (value: unknown) =>
  Array.isArray(value) ? value.filter((entry): entry is string => typeof entry === 'string') : []
