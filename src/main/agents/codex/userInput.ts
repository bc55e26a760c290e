import { isSameCommand, readSlashCommand } from '@marnu/maker-shared/slashCommands'
import type { AgentSkill, AgentUserMessage } from '../../engine/types'
import { readUserInput } from '../shared/attachments'
import { type CodexInput, type CodexInputPart, textInput } from './thread'

/** Codex looks at larger pictures by itself, and scales them. */
const INLINE_IMAGE_MAX_ENCODED_BYTES = 10 * 1024 * 1024

const nameFile = (path: string) => (/\s/.test(path) ? `"${path}"` : path)

export async function toCodexInput(
  inputId: string,
  { content }: AgentUserMessage,
  listSkills: () => Promise<readonly AgentSkill[]>,
): Promise<CodexInput> {
  const { text: written, images } = await readUserInput(content, {
    nameFile,
    maxEncodedImageBytes: INLINE_IMAGE_MAX_ENCODED_BYTES,
  })
  const text = await callSkill(written, listSkills)
  const pictures = images.map(
    ({ mediaType, data }): CodexInputPart => ({ type: 'image', url: `data:${mediaType};base64,${data}` }),
  )
  return { id: inputId, parts: text ? [...pictures, textInput(text)] : pictures }
}

/** Codex has no commands. It knows a skill by a dollar sign before its name. */
async function callSkill(text: string, listSkills: () => Promise<readonly AgentSkill[]>): Promise<string> {
  const called = readSlashCommand(text)
  // Without the list the message still says what is wanted.
  const skills = called ? await listSkills().catch(() => []) : []
  const skill = skills.find(({ name }) => called && isSameCommand(name, called.name))
  return called && skill ? `$${skill.name} ${called.args}`.trim() : text
}
