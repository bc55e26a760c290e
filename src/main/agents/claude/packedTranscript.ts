import { copyFile, mkdir } from 'node:fs/promises'
import path from 'node:path'
import { isReachable } from '@marnu/host-files/isReachable'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { PackedConversation } from '../../engine/types'
import { copyRecordFile, filesIn } from '../shared/packedRecord'
import { possibleTranscripts } from './transcripts'

const TRANSCRIPT = 'conversation.jsonl'
/** Beside a transcript lie the long answers of tools, which it names by their places. */
const ANSWERS = 'tool-results'
const ANSWER = /^\w[\w-]*\.(?:txt|json)$/
/** Stands in a packed transcript for its own folder. */
const HERE = 'marnu-conversation://here'
/** What was said, and what Claude Code has told itself about it. Other lines set it up, and tell how it reached the model. */
const SAID = ['user', 'assistant', 'attachment', 'system']
const MAX_FOLDER_CHARS = 200

export async function packTranscript(configDir: string, sdkSessionId: string, folder: string): Promise<boolean> {
  for (const file of await possibleTranscripts(configDir, sdkSessionId)) {
    if (!(await isReachable(file))) continue
    const beside = file.slice(0, -'.jsonl'.length)
    await copyAnswers(beside, folder)
    return copyRecordFile(file, path.join(folder, TRANSCRIPT), { names: new Map([[beside, HERE]]), change: keepSaid })
  }
  return false
}

/** Claude Code finds a conversation in the folder of any project. */
export async function unpackTranscript(configDir: string, packed: PackedConversation): Promise<boolean> {
  const { folder, packedId, sdkSessionId, workingDir } = packed
  const project = workingDir.replace(/[^a-z\d]/gi, '-').slice(0, MAX_FOLDER_CHARS)
  const beside = path.join(configDir, 'projects', project, sdkSessionId)
  const names = new Map([
    [packedId, sdkSessionId],
    [HERE, beside],
  ])
  const [transcript] = await filesIn(folder, /^conversation\.jsonl$/)
  if (!transcript) return false
  await copyAnswers(folder, beside)
  return copyRecordFile(path.join(folder, transcript), `${beside}.jsonl`, { names, change: keepSaid })
}

async function copyAnswers(from: string, to: string): Promise<void> {
  const names = await filesIn(path.join(from, ANSWERS), ANSWER)
  if (names.length) await mkdir(path.join(to, ANSWERS), { recursive: true, mode: 0o700 })
  for (const name of names) await copyFile(path.join(from, ANSWERS, name), path.join(to, ANSWERS, name))
}

function keepSaid(line: Buffer): Buffer | null {
  const { type, uuid } = parseJsonRecord(line.toString('utf8')) ?? {}
  return typeof uuid === 'string' && SAID.some((known) => known === type) ? line : null
}
