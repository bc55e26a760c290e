import type { AgentUserMessage } from '../../engine/types'
import { readUserInput } from '../shared/attachments'
import { type CodexInput, type CodexInputPart, textInput } from './thread'

/** Codex looks at larger pictures by itself, and scales them. */
const INLINE_IMAGE_MAX_ENCODED_BYTES = 10 * 1024 * 1024

const nameFile = (path: string) => (/\s/.test(path) ? `"${path}"` : path)

export async function toCodexInput(inputId: string, { content }: AgentUserMessage): Promise<CodexInput> {
  const { text, images } = await readUserInput(content, {
    nameFile,
    maxEncodedImageBytes: INLINE_IMAGE_MAX_ENCODED_BYTES,
  })
  const pictures = images.map(
    ({ mediaType, data }): CodexInputPart => ({ type: 'image', url: `data:${mediaType};base64,${data}` }),
  )
  return { id: inputId, parts: text ? [...pictures, textInput(text)] : pictures }
}
