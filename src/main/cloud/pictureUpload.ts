/*
 * Checks a picture by its size and stated type, sends it to the server and turns the reply into a
 * PictureUpload. Unusable input throws before anything is sent.
 */
import type { PictureUpload } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { recordOf, textOf } from '@marnu/maker-shared/records'
import { requireObject } from '../foundation/arguments'
import { ServerApiError, type ServerApiFetch } from './serverApi'

const PICTURE_TYPES: readonly unknown[] = ['image/png', 'image/jpeg', 'image/webp', 'image/gif']
/**
 * Equals 10,485,760 bytes; a picture of exactly that size still passes.
 */
const MAX_PICTURE_BYTES = 10 * 1024 * 1024
const UPLOAD_LIMIT_MS = 60_000

/** Makes a picture the one that everybody sees beside the account. A refusal is an answer, not a failure. */
export async function uploadAvatar(
  fetchFromServer: ServerApiFetch,
  baseUrl: () => string,
  picture: unknown,
): Promise<PictureUpload> {
  const { buffer, mimeType } = requireObject(picture, 'picture')
  if (!(buffer instanceof Uint8Array) || !buffer.length || buffer.length > MAX_PICTURE_BYTES) {
    return throwIpcError('INVALID_PARAMS', 'the picture is empty or too large')
  }
  if (typeof mimeType !== 'string' || !PICTURE_TYPES.includes(mimeType)) {
    return throwIpcError('INVALID_PARAMS', 'this is no picture that can be shown')
  }
  try {
    const answer = await fetchFromServer('/api/user/avatar', {
      method: 'PUT',
      baseUrl,
      body: buffer,
      headers: { 'content-type': mimeType },
      timeoutMs: UPLOAD_LIMIT_MS,
    })
    // A reply without a usable address counts as INVALID_RESPONSE, although the request itself
    // went through.
    const avatarUrl = textOf(recordOf(answer).avatarUrl)
    return avatarUrl
      ? { ok: true, status: 200, code: null, avatarUrl }
      : { ok: false, status: 200, code: 'INVALID_RESPONSE' }
  } catch (error) {
    // Only errors of the server API become an answer. Anything else is passed on, so that a fault
    // in the program does not look like a refusal.
    if (!(error instanceof ServerApiError)) throw error
    return { ok: false, status: error.statusCode, code: error.code }
  }
}
