import { request } from './define'

export interface PictureToUpload {
  readonly buffer: Uint8Array
  readonly mimeType: string
}

/** What the service has said. Status 0 with a code: it was not asked, or didn't answer. */
export type PictureUpload =
  | { readonly ok: true; readonly status: number; readonly code: null; readonly avatarUrl: string }
  | { readonly ok: false; readonly status: number; readonly code: string }

export const accountPictureChannels = {
  account: {
    /** Makes it the picture of whoever is signed in. */
    uploadAvatar: request<(picture: PictureToUpload) => PictureUpload>('account:upload-avatar'),
  },
}
