import { createHash } from 'node:crypto'
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import { type AnsweredProgram, customizationChannels, type FolderAnswer } from '@marnu/maker-shared/channels'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import type { Router } from '../../foundation/router'
import { createStops } from '../../foundation/stops'

/** What the user has said of the programs that folders bring along. Kept over restarts, for all agents. */
export interface FolderTrust {
  /**
   * The answer is kept under this folder. One that was given for another of them holds, too: a folder above can have become
   * a repository since.
   */
  judge(folder: string, programs: readonly FolderProgram[], others?: readonly string[]): FolderJudgement
  allow(folder: string, programs: readonly FolderProgram[]): void
  refuse(folder: string, programs: readonly FolderProgram[]): void
  /** Nobody has answered, and the agent works without these. They are asked about again all the same. */
  leaveOut(folder: string, programs: readonly FolderProgram[]): void
  /** What the app has written into the settings of the folder because the user wanted it. Never asked about. */
  noteOwn(folder: string, programs: readonly FolderProgram[]): void
  list(): readonly FolderAnswer[]
  askAgain(folder: string): void
}

export interface FolderJudgement {
  /** "unknown": the user has to be asked. */
  readonly verdict: 'allowed' | 'refused' | 'unknown'
  readonly wasAllowedBefore: boolean
  /** Agents work without what was not allowed of these, though nobody has refused it. */
  readonly isLeftOut: boolean
  /** The user has said something of this folder here, so that no other program's answer stands for theirs. */
  readonly wasAnswered: boolean
  /** The user has taken an answer back and given no other yet. */
  readonly isAskedAgain: boolean
}

interface Answers {
  readonly allowed: readonly Answered[]
  readonly refused: readonly Answered[]
  /** Hashes of what the app wrote for the user. */
  readonly own: readonly string[]
  /** Hashes of what agents did without when the question was last open. */
  readonly leftOut?: readonly string[]
  readonly isAskedAgain: boolean
}

/** The hash of what was shown, and the words for it. */
interface Answered extends Partial<AnsweredProgram> {
  readonly hash: string
}

const NO_ANSWERS: Answers = { allowed: [], refused: [], own: [], isAskedAgain: false }
/** Whoever falls out is asked again. */
const MAX_FOLDERS = 2000
/** Of earlier answers for a folder. What was answered together is kept together, however much it is. */
const MAX_EARLIER = 10_000
const MAX_COMMAND = 300

/** `place`: the folder of the data owner, whoever that is just now. */
export function createFolderTrust(place: string | (() => string)): FolderTrust {
  const fileOfOwner = () => path.join(typeof place === 'string' ? place : place(), 'trusted-folders.json')
  const read = () => parseJsonRecord(readAtomicFileSync(fileOfOwner()) ?? '{}') ?? {}
  const answersOf = (folder: string) => readAnswers(read()[folder])

  function remember(folder: string, answers: Answers): void {
    const { [folder]: _, ...others } = read()
    const kept = [...Object.entries(others), [folder, answers] as const].slice(-MAX_FOLDERS)
    atomicWriteFileSync(fileOfOwner(), JSON.stringify(Object.fromEntries(kept)))
  }

  return {
    judge(folder, programs, others = []) {
      const all = read()
      const answers = [...new Set([folder, ...others])].map((at) => readAnswers(all[at]))
      const allowed = new Set(answers.flatMap((one) => [...one.allowed.map(({ hash }) => hash), ...one.own]))
      const refused = new Set(answers.flatMap((one) => one.refused.map(({ hash }) => hash)))
      const unknown = programs.map(hashOf).filter((hash) => !allowed.has(hash))
      const isRefused = unknown.every((hash) => refused.has(hash))
      const leftOut = new Set(answers.flatMap((one) => one.leftOut ?? []))
      const isAskedAgain = answers.some((one) => one.isAskedAgain)
      return {
        verdict: !unknown.length ? 'allowed' : isRefused ? 'refused' : 'unknown',
        // What another agent was allowed says nothing of a change.
        wasAllowedBefore: [answers[0]?.allowed, answers[0]?.own].some((list) => list?.length),
        wasAnswered: allowed.size > 0 || refused.size > 0 || isAskedAgain,
        isLeftOut: unknown.every((hash) => refused.has(hash) || leftOut.has(hash)),
        isAskedAgain,
      }
    },
    allow(folder, programs) {
      const { allowed, refused, own } = answersOf(folder)
      remember(folder, {
        allowed: add(allowed, programs),
        refused: without(refused, programs),
        own,
        isAskedAgain: false,
      })
    },
    refuse(folder, programs) {
      const { allowed, refused, own } = answersOf(folder)
      remember(folder, {
        allowed: without(allowed, programs),
        refused: add(refused, programs),
        own,
        isAskedAgain: false,
      })
    },
    leaveOut(folder, programs) {
      remember(folder, { ...answersOf(folder), leftOut: programs.map(hashOf) })
    },
    noteOwn(folder, programs) {
      const answers = answersOf(folder)
      const noted = new Set(programs.map(hashOf))
      const earlier = answers.own.filter((hash) => !noted.has(hash)).slice(-MAX_EARLIER)
      remember(folder, { ...answers, own: [...earlier, ...noted] })
    },
    list() {
      const answers = Object.entries(read()).map(([folder, stored]) => toFolderAnswer(folder, readAnswers(stored)))
      return answers.filter(({ allowed, refused }) => allowed.length || refused.length).reverse()
    },
    askAgain(folder) {
      remember(folder, { ...NO_ANSWERS, own: answersOf(folder).own, isAskedAgain: true })
    },
  }
}

/** Lets the user see the answers, and take them back. */
export function serveFolderTrust(router: Pick<Router, 'handle'>, trust: FolderTrust): () => void {
  const { list, askAgain } = customizationChannels.folderTrust
  const removers = createStops()
  removers.add(
    router.handle(list, () => trust.list()),
    router.handle(askAgain, (_caller, folder) => {
      const known = trust.list().find((answer) => answer.folder === folder)
      if (!known) throwIpcError('NOT_FOUND', 'nothing was answered for this folder')
      trust.askAgain(known.folder)
      return trust.list()
    }),
  )
  return removers.dispose
}

const add = (answered: readonly Answered[], programs: readonly FolderProgram[]) => [
  ...without(answered, programs).slice(-MAX_EARLIER),
  ...programs.map(toAnswered),
]

function without(answered: readonly Answered[], programs: readonly FolderProgram[]): Answered[] {
  const hashes = new Set(programs.map(hashOf))
  return answered.filter(({ hash }) => !hashes.has(hash))
}

const toAnswered = (program: FolderProgram): Answered => ({
  hash: hashOf(program),
  kind: program.kind,
  name: program.name,
  command: redactSensitiveText(program.command).slice(0, MAX_COMMAND),
})

const toFolderAnswer = (folder: string, { allowed, refused }: Answers): FolderAnswer => ({
  folder,
  allowed: allowed.map(toProgram),
  refused: refused.map(toProgram),
})

/** Answers of earlier versions have no words. */
const toProgram = ({ kind = 'helper', name = '', command = '' }: Answered): AnsweredProgram => ({ kind, name, command })

function readAnswers(stored: unknown): Answers {
  if (!isRecord(stored)) return NO_ANSWERS
  return {
    allowed: readAnswered(stored.allowed),
    refused: readAnswered(stored.refused),
    own: listOf(stored.own).filter((hash) => typeof hash === 'string'),
    leftOut: listOf(stored.leftOut).filter((hash) => typeof hash === 'string'),
    isAskedAgain: stored.isAskedAgain === true,
  }
}

const readAnswered = (stored: unknown) =>
  listOf(stored).flatMap((entry): Answered[] => {
    if (typeof entry === 'string') return [{ hash: entry }]
    return isAnswered(entry) ? [entry] : []
  })

const isAnswered = (entry: unknown): entry is JsonRecord & Answered => isRecord(entry) && typeof entry.hash === 'string'

const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])

/** The same command in another file is nothing new. */
export const hashOf = ({ kind, name, command }: FolderProgram) =>
  createHash('sha256')
    .update(JSON.stringify([kind, name, command]))
    .digest('base64url')
