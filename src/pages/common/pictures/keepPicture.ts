import type { StoredImage } from '@marnu/maker-shared/channels'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'

const log = createPageLogger('renderer/attachments')

/**
 * The chat shows a picture for as long as it lives, so the host keeps a copy. One that is damaged or gigantic has none,
 * and is a file like any other: a service would refuse it, and with it every later message of the conversation.
 */
export async function keepPicture(picture: Blob): Promise<Pick<StoredImage, 'path' | 'url'> | undefined> {
  try {
    const { path, url } = await keepMedia(picture)
    const drawn = await createImageBitmap(picture)
    drawn.close()
    return { path, url }
  } catch (failure) {
    log.warn('a picture is attached as a file', failure)
    return undefined
  }
}

export const keepMedia = async (media: Blob): Promise<StoredImage> =>
  hostBridge.storeChatImage({ buffer: new Uint8Array(await media.arrayBuffer()), mimeType: media.type })
