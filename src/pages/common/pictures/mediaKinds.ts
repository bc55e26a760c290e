export interface PlayedMedia {
  readonly kind: 'audio' | 'video'
  /** On the page's own origin. */
  readonly src: string
  readonly name: string
}

const KINDS: readonly (readonly [PlayedMedia['kind'], RegExp])[] = [
  ['audio', /\.(?:wav|ogg|oga|opus|mp3|m4a|aac|flac)$/i],
  ['video', /\.(?:mp4|m4v|mov|webm|ogv)$/i],
]

/** What a file is by its name, or undefined for one that can't be played. */
export const mediaKindOf = (path: string): PlayedMedia['kind'] | undefined =>
  KINDS.find(([, ending]) => ending.test(path))?.[0]
