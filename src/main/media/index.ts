/*
 * Joins the parts of the media store into one object. The files on disk, the picture codec and the
 * server for pages are made here once and share the same MediaFiles. An image sent by a page over
 * the storeChatImage channel is checked for form and size, then goes through the same keep
 * function that callers receive as keepAttached. Pages read media back through serve, which is
 * registered on the bridge under SERVED_MEDIA_PREFIX and also handed out.
 */
import { fileChannels } from '@marnu/maker-shared/channels'
import { createHook, type Hook } from '@marnu/maker-shared/hook'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { SERVED_MEDIA_PREFIX } from '@marnu/maker-shared/mediaAddress'
import type { PageFileAnswer, PageFileRequest, Shell } from '../../shell/types'
import { requireObject, requireString } from '../foundation/arguments'
import { createLogger } from '../foundation/logger'
import type { PathGuard } from '../foundation/requests'
import type { Router } from '../foundation/router'
import { keepAttached } from './keepAttached'
import { MAX_KEPT_BYTES } from './limits'
import { createMediaFiles, type MediaFiles } from './mediaStore'
import { createPictureCodec } from './pictureCodec'
import { createMediaServer, type ShowRemoteMedia } from './serveMedia'

export type { LoadCodec } from './pictureCodec'
export { answerPart, readMediaRange, shownTypeOf } from './serveMedia'
export { sniffMediaMime } from './sniffMediaMime'

export interface MediaStoreOptions {
  readonly shell: Pick<Shell, 'startHelper'> & { readonly bridge: Pick<Shell['bridge'], 'serve'> }
  readonly router: Pick<Router, 'handle'>
  readonly userDataDir: string
  readonly isPathAllowed: PathGuard
}

export interface MediaStore {
  readonly files: MediaFiles
  /** Makes pictures smaller for agents and models. */
  readonly loadCodec: ReturnType<typeof createPictureCodec>
  /** Keeps a picture that belongs to a message. */
  readonly keepAttached: (bytes: Uint8Array, mimeType: string) => ReturnType<typeof keepAttached>
  /** Answers requests of pages for what lies in the store. */
  readonly serve: (request: PageFileRequest) => Promise<PageFileAnswer | null>
  /** Supplied by whoever reaches other devices and hosts. */
  readonly showRemote: Hook<ShowRemoteMedia>
}

/** Keeps the pictures, sounds and films of conversations, and shows them to the pages. */
export function createMediaStore({ shell, router, userDataDir, isPathAllowed }: MediaStoreOptions): MediaStore {
  const files = createMediaFiles(userDataDir)
  const loadCodec = createPictureCodec({ startHelper: shell.startHelper, log: createLogger('media') })
  // The default answers null, so the server has something to call before another implementation is
  // supplied.
  const showRemote = createHook<ShowRemoteMedia>(async () => null)
  const serve = createMediaServer(files, isPathAllowed, showRemote.call)
  shell.bridge.serve(SERVED_MEDIA_PREFIX, serve)
  const keep = (bytes: Uint8Array, mimeType: string) => keepAttached({ files, loadCodec }, bytes, mimeType)
  router.handle(fileChannels.storeChatImage, (_caller, image) => {
    const { buffer, mimeType } = requireObject(image, 'image')
    if (!(buffer instanceof Uint8Array)) return throwIpcError('INVALID_PARAMS', 'buffer must be bytes')
    // An array of exactly MAX_KEPT_BYTES (200 MiB, 209,715,200 bytes) still passes. The check
    // comes before keep, so nothing refused here is hashed or written.
    if (!buffer.length || buffer.length > MAX_KEPT_BYTES)
      throwIpcError('INVALID_PARAMS', 'buffer is empty or too large')
    // An empty type is allowed because the store looks at the bytes themselves: a PNG without a
    // declared type is kept as a PNG.
    return keep(buffer, requireString(mimeType, 'mimeType', { allowEmpty: true }))
  })
  return { files, loadCodec, keepAttached: keep, serve, showRemote }
}
