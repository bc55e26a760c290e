/*
 * Uploads local files to a Telegram chat, singly or as one album of pictures. The content decides
 * what goes as a photo, and everything else goes as a document. Both ways build a multipart form
 * with the chat's target fields first and pass it through the given send function. An album
 * reports how many files, counted from the first, need no further sending.
 */
import path from 'node:path'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { readOutgoing, sendWholeFile } from '../files'
import { pictureTypeOf } from '../pictureType'
import type { RichOutput, SendPlace } from '../types'
import { TelegramApiError, type TelegramMessage } from './api'
import { idOf, targetOf } from './messages'
import type { Send } from './outgoing'

const MAX_OUTBOUND_BYTES = 50 * 1024 * 1024
const MAX_PHOTO_BYTES = 10 * 1024 * 1024
const PHOTO_TYPES = ['image/png', 'image/jpeg', 'image/webp']
const MAX_ALBUM = 10

/** Files, and pictures as such. */
export function createFileSending(send: Send, log: Logger): Required<Pick<RichOutput, 'sendFile' | 'sendAlbum'>> {
  return {
    sendFile: (userId, absPath, { name: fileName = path.basename(absPath), ...place } = {}) =>
      sendWholeFile({ absPath, maxBytes: MAX_OUTBOUND_BYTES, log, isTooLarge }, async (buffer) => {
        const bytes = new Blob([buffer])
        const upload = (kind: 'photo' | 'document') => {
          // A new form for each upload, so the second try as a document doesn't carry the photo
          // field too.
          const form = formFor(userId, place)
          form.set(kind, bytes, fileName)
          const method = kind === 'photo' ? 'sendPhoto' : 'sendDocument'
          return send((api, signal) => api.callForm<TelegramMessage>(method, form, signal))
        }
        // Very wide or tall pictures are taken as files alone.
        const refused = (error: unknown) => {
          if (error instanceof TelegramApiError && error.errorCode === 400) return upload('document')
          throw error
        }
        // Only the photo upload has the fallback. A document that is refused fails for good.
        const sent = isPhoto(buffer) ? await upload('photo').catch(refused) : await upload('document')
        return { messageId: idOf(sent) }
      }),
    async sendAlbum(userId, files, place) {
      const photos = await readPhotos(files)
      // Telegram takes no album of a single item. 0 tells the caller that nothing has gone out.
      if (photos.length < 2) return 0
      const form = formFor(userId, place)
      // Each attach name must equal a field name set in the next line: the first picture is photo0
      // in both.
      form.set('media', JSON.stringify(photos.map((_, index) => ({ type: 'photo', media: `attach://photo${index}` }))))
      for (const [index, { name, bytes }] of photos.entries()) form.set(`photo${index}`, new Blob([bytes]), name)
      try {
        await send((api, signal) => api.callForm('sendMediaGroup', form, signal))
      } catch (error) {
        log.warn('pictures were not sent together', { error: errorText(error) })
        // Without an answer Telegram may have them, and they don't go twice.
        if (error instanceof TelegramApiError && error.errorCode < 500) return 0
      }
      // Also reached after a timeout or a 5xx answer, when the pictures count as sent.
      return photos.length
    },
  }
}

const isTooLarge = (error: unknown) => error instanceof TelegramApiError && error.errorCode === 413

/**
 * The type is read from the bytes, not from the file name. An unrecognised type becomes '' and is
 * not in the list.
 */
const isPhoto = (bytes: Buffer) => bytes.length <= MAX_PHOTO_BYTES && PHOTO_TYPES.includes(pictureTypeOf(bytes) ?? '')

/** What Telegram shows as pictures, from the first one on. What can't be read is told of when it is sent alone. */
async function readPhotos(files: Parameters<NonNullable<RichOutput['sendAlbum']>>[1]) {
  const photos: { readonly name: string; readonly bytes: Buffer }[] = []
  for (const { absPath, name } of files.slice(0, MAX_ALBUM)) {
    const file = await readOutgoing(absPath, MAX_PHOTO_BYTES)
    // Stops instead of skipping, because the caller gets only a count. With png, png, pdf, png the
    // result is 2, which must mean the first two files.
    if (!file.ok || !isPhoto(file.bytes)) break
    photos.push({ name, bytes: file.bytes })
  }
  return photos
}

function formFor(userId: string, place?: SendPlace): FormData {
  const form = new FormData()
  for (const [key, value] of Object.entries(targetOf(userId, place))) {
    // Form fields are text, so nested values go as JSON.
    form.set(key, typeof value === 'object' ? JSON.stringify(value) : String(value))
  }
  return form
}
