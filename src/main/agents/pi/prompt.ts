import type { AgentUserMessage } from '../../engine/types'
import { readUserInput } from '../shared/attachments'
import type { PiPrompt } from './protocol'

/** Larger pictures are read by pi itself, which scales them. */
const MAX_ENCODED_IMAGE_BYTES = 5 * 1024 * 1024

/** Names of files stand in quotes, for pi doesn't look for signs of them. */
const nameFile = (path: string) => `"${path}"`

export async function toPiPrompt(inputId: string, { content }: AgentUserMessage): Promise<PiPrompt> {
  const { text, images } = await readUserInput(content, { nameFile, maxEncodedImageBytes: MAX_ENCODED_IMAGE_BYTES })
  return {
    inputId,
    text,
    images: images.map(({ mediaType: mimeType, data }) => ({ type: 'image', data, mimeType })),
  }
}
