import { request } from './define'

export interface MediaSum {
  readonly count: number
  readonly bytes: number
}

/** Pictures, sound and video that the app keeps. */
export const mediaChannels = {
  mediaStore: {
    readUsage: request<() => MediaSum>('media-store:read-usage'),
    /**
     * Files that nothing names any more and that can go at once; younger ones wait for some days. All databases are read
     * for it.
     */
    readUnused: request<() => MediaSum>('media-store:read-unused'),
    /** Removes what is unused, and answers what went. It never takes what a message, a draft or a waiting input names. */
    freeUnused: request<() => MediaSum>('media-store:free-unused'),
  },
  pictures: {
    copy: request<(png: Uint8Array) => void>('media:copy-png-to-clipboard'),
    /** Asks where to. False when the user has changed their mind. */
    save: request<(picture: { readonly name: string; readonly data: Uint8Array }) => boolean>('media:save-picture'),
  },
}
