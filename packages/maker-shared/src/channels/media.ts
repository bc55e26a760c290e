import { request } from './define'

export interface MediaSum {
  readonly count: number
  readonly bytes: number
}

/** What the media store takes. */
export interface MediaUsage extends MediaSum {
  /** Files that nothing names any more and that can go at once. Younger ones wait for some days. */
  readonly unused: MediaSum
}

/** Pictures, sound and video that the app keeps. */
export const mediaChannels = {
  mediaStore: {
    readUsage: request<() => MediaUsage>('media-store:read-usage'),
    /** Removes what is unused, and answers what went. It never takes what a message, a draft or a waiting input names. */
    freeUnused: request<() => MediaSum>('media-store:free-unused'),
  },
  pictures: {
    copy: request<(png: Uint8Array) => void>('media:copy-png-to-clipboard'),
    /** Asks where to. False when the user has changed their mind. */
    save: request<(picture: { readonly name: string; readonly data: Uint8Array }) => boolean>('media:save-picture'),
  },
}
