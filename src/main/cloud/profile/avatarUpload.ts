/*
 * Serves the upload of a cut picture. The bytes are checked against their stated type, their size
 * and their shape, and only then sent to the server. Bad input and unexpected errors reject,
 * whereas an error of the server API comes back as an answer with ok false.
 */
import { accountPictureChannels, type PictureToUpload, type PictureUpload } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { recordOf } from '@marnu/maker-shared/records'
import { type ImageSize, imageDimensions, imageMediaType } from '@marnu/model-bridges/images/sizes'
import type { Unsubscribe } from '../../../shell/types'
import { requireObject } from '../../foundation/arguments'
import type { Network } from '../../foundation/network'
import type { Router } from '../../foundation/router'
import { ServerApiError, type ServerApiFetch } from '../serverApi'

/**
 * Equals 5,242,880 bytes. It is compared before the header is read, so larger data is not examined
 * at all.
 */
const MAX_BYTES = 5 * 1024 * 1024
const UPLOAD_LIMIT_MS = 60_000
/** What the page cuts is smaller. */
const MAX_SIDE = 1024
const TYPES = new Set(['image/png', 'image/jpeg'])

export interface AvatarUploadOptions {
  readonly router: Pick<Router, 'serve'>
  readonly network: Pick<Network, 'getClientEndpoint'>
  readonly serverApiFetch: ServerApiFetch
}

/** Gives whoever is signed in the picture that they have cut. */
export function serveAvatarUpload({ router, network, serverApiFetch }: AvatarUploadOptions): Unsubscribe {
  async function uploadAvatar(value: unknown): Promise<PictureUpload> {
    // Stands outside the try, though its error would be passed on from there as well: nothing has
    // been sent yet.
    const { buffer, mimeType } = readAvatar(value)
    try {
      const answer = await serverApiFetch('/api/user/avatar', {
        method: 'PUT',
        // Given as a function, so the address is not looked up before the request is made.
        baseUrl: () => network.getClientEndpoint('ossApiBaseUrl'),
        body: buffer,
        headers: { 'content-type': mimeType },
        timeoutMs: UPLOAD_LIMIT_MS,
      })
      const { avatarUrl } = recordOf(answer)
      if (typeof avatarUrl === 'string') return { ok: true, status: 200, code: null, avatarUrl }
      return { ok: false, status: 200, code: 'INVALID_RESPONSE' }
    } catch (error) {
      if (error instanceof ServerApiError) return { ok: false, status: error.statusCode, code: error.code }
      throw error
    }
  }
  return router.serve(accountPictureChannels, {
    account: { uploadAvatar: async (_caller, picture) => uploadAvatar(picture) },
  })
}

/** Null for what is no whole picture of this type, and for types that nobody sends. */
export function readAvatarDimensions(data: Uint8Array, mimeType: string): ImageSize | null {
  // A view on the same memory. Offset and length are needed because the array may be a part of a
  // larger buffer, whose other bytes would otherwise be read too.
  const bytes = Buffer.from(data.buffer, data.byteOffset, data.byteLength)
  // The stated type has to agree with what the bytes themselves show, so a PNG announced as JPEG
  // gives null.
  return TYPES.has(mimeType) && imageMediaType(bytes) === mimeType ? (imageDimensions(bytes) ?? null) : null
}

/** Everybody will see it, so it is looked at once more. */
function readAvatar(value: unknown): PictureToUpload {
  const { buffer, mimeType } = requireObject(value, 'picture')
  if (!(buffer instanceof Uint8Array) || typeof mimeType !== 'string') {
    return throwIpcError('INVALID_PARAMS', 'the picture must be bytes with their type')
  }
  const size = buffer.length <= MAX_BYTES ? readAvatarDimensions(buffer, mimeType) : null
  // 512 by 512 passes; 300 by 200 is no square, 1025 by 1025 is too large, and 0 by 0 fails
  // although its sides are equal.
  if (!size || size.width !== size.height || size.width < 1 || size.width > MAX_SIDE) {
    return throwIpcError('INVALID_PARAMS', 'the picture is no small square')
  }
  return { buffer, mimeType }
}
