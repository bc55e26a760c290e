import type { SkillProposal } from '@marnu/maker-shared/channels'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { isSkillName, toSkillName } from '@marnu/maker-shared/skillNames'
import { detectSensitivePath } from '../../foundation/sensitivePaths'
import { findPackageRoot, parseSkill, SKILL_FILE, wishesOf, withDraft } from '../package'
import { SkillError } from '../refusal'
import { fingerprintOf, isLeftover, type SkillFile } from '../skillFiles'
import { MAX_PROPOSED_CHARS, MAX_PROPOSED_FILES } from './limits'

interface ProposedText {
  readonly path: string
  readonly text: string
}

/** A skill as an agent has written it. It lies with the card of its run, and nowhere else until the user agrees. */
export interface Proposal {
  readonly name: string
  readonly description: string
  readonly files: readonly ProposedText[]
}

const FILE = /^[ \t]*<skill-file path="([^"\n]+)">[ \t]*\r?\n([\s\S]*?)^[ \t]*<\/skill-file>/gm

/** Null when the agent has written no file at all. */
export function readProposal(answer: string): Proposal | null {
  const found = [...answer.matchAll(FILE)].map(([, path = '', text = '']) => ({ path: path.trim(), text }))
  if (!found.length) return null
  // Some put the folder before each name.
  const root = findPackageRoot(found)
  const withoutRoot = (path: string) => (path.startsWith(root) ? path.slice(root.length) : path)
  return checkProposal(found.map(({ path, text }) => ({ path: withoutRoot(path), text })))
}

function checkProposal(found: readonly ProposedText[]): Proposal {
  const size = found.reduce((sum, { text }) => sum + text.length, 0)
  if (found.length > MAX_PROPOSED_FILES || size > MAX_PROPOSED_CHARS) throw new SkillError('too-large')
  const files = found.map(({ path, text }) => ({ path: keyOf(path) === keyOf(SKILL_FILE) ? SKILL_FILE : path, text }))
  const unsafe = files.find(({ path }) => !isOwnPath(path))
  if (unsafe) throw new SkillError('unsafe', unsafe.path)
  // Some systems would write both into one file.
  if (new Set(files.map(({ path }) => keyOf(path))).size < files.length) throw new SkillError('unsafe')
  const skill = parseSkill(files.map(toSkillFile), '')
  if (skill.parseError) throw new SkillError('damaged', SKILL_FILE)
  if (!skill.description) throw new SkillError('description')
  const name = toSkillName(skill.name)
  if (!isSkillName(name)) throw new SkillError('name')
  return { name, description: skill.description, files }
}

export const storedProposal = ({ files }: Proposal): string => JSON.stringify({ files })

/** Read as carefully as it was at first: others may write into the database. */
export function readStoredProposal(content: string): Proposal {
  const { files } = parseJsonRecord(content) ?? {}
  const texts = (Array.isArray(files) ? files : []).flatMap((file: unknown) =>
    isRecord(file) && typeof file.path === 'string' && typeof file.text === 'string'
      ? [{ path: file.path, text: file.text }]
      : [],
  )
  return checkProposal(texts)
}

/** What the skill would be. Files that the proposal doesn't name stay. */
export function mergeProposal(
  { name, files }: Proposal,
  installed: readonly SkillFile[] | undefined = [],
): readonly SkillFile[] {
  const proposed = new Set(files.map(({ path }) => keyOf(path)))
  const all = [...files.map(toSkillFile), ...installed.filter(({ path }) => !proposed.has(keyOf(path)))]
  const skill = parseSkill(all, name)
  return withDraft(skill, { ...skill, name })
}

export function compareProposal(proposal: Proposal, installed: readonly SkillFile[] | undefined): SkillProposal {
  const after = mergeProposal(proposal, installed)
  const former = new Map(installed?.map((file) => [keyOf(file.path), textOf(file)]))
  const files = after.flatMap((file) => {
    const before = former.get(keyOf(file.path))
    return before === textOf(file) ? [] : [{ path: file.path, before: before ?? '', after: textOf(file) }]
  })
  const wishes = wishesOf(parseSkill(after, proposal.name))
  const isUpdate = installed !== undefined
  return { ok: true, name: proposal.name, isUpdate, files, wishes, seen: seenOf(installed, after) }
}

/** Stands for what was there and what comes in its place. */
export function seenOf(before: readonly SkillFile[] | undefined, after: readonly SkillFile[]): string {
  return `${before ? fingerprintOf(before) : 'new'} ${fingerprintOf(after)}`
}

/** It leads nowhere but into the skill, on every system, and is no place for secrets. */
function isOwnPath(path: string): boolean {
  const parts = path.split('/')
  return (
    path.length <= 200 &&
    parts.length <= 8 &&
    parts.every((part) => /^(?![\s.])[^\p{Cc}\p{Cf}\\:*?"<>|]+(?<![\s.])$/u.test(part)) &&
    !isLeftover(path) &&
    detectSensitivePath(path) === undefined
  )
}

const keyOf = (path: string) => path.normalize('NFC').toLowerCase()
const textOf = ({ bytes }: SkillFile) => Buffer.from(bytes).toString('utf8')
const toSkillFile = ({ path, text }: ProposedText): SkillFile => ({
  path,
  bytes: Buffer.from(text),
  isExecutable: text.startsWith('#!'),
})
