import type { AgentEventData } from '@marnu/maker-shared/agentEvents'
import { MEDIA_TYPES } from '@marnu/maker-shared/mediaAddress'
import { errorCode } from '../../foundation/errorCode'

/** Keeps the bytes of a picture and gives the address under which messages name them. */
export type StorePicture = (bytes: Uint8Array, mimeType: string) => Promise<{ readonly url: string }>

/** A picture that comes as a data address gets one of the media store, unless the store takes no pictures of its type. */
export async function keepPicture(
  picture: AgentEventData['image'],
  storePicture: StorePicture | undefined,
): Promise<AgentEventData['image']> {
  const { url = '' } = picture
  const mimeType = /^data:([\w/+.-]+);base64,/.exec(url)?.[1]
  if (!storePicture || !mimeType || !Object.values(MEDIA_TYPES).includes(mimeType)) return picture
  try {
    const stored = await storePicture(Buffer.from(url.slice(url.indexOf(',') + 1), 'base64'), mimeType)
    return { ...picture, url: stored.url }
  } catch (error) {
    // The bytes aren't what they claim to be: the message keeps them as they came.
    if (errorCode(error) === 'INVALID_PARAMS') return picture
    throw error
  }
}
