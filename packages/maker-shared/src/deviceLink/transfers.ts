/** How far a file is on its way from one computer to another. */
export interface TransferProgress {
  readonly transferId: string
  readonly phase: 'download' | 'upload'
  readonly received: number
  readonly total: number
}

/** A file of this computer that goes with a message to a session on another one. */
export interface OutgoingAttachment {
  readonly path: string
  readonly name: string
  readonly mimeType?: string
}

/** Where it lies there. What the conversation shows or plays has an address, too. */
export interface DeliveredAttachment {
  readonly path: string
  readonly url?: string
}

/** A file of another computer, by the address that a conversation there has for it. */
export interface RemoteFile {
  readonly deviceId: string
  readonly address: string
  /** What it is called here. */
  readonly name: string
}

/** How the bytes of a part travel: with the request itself, over a direct line, or through the cloud's store. */
export type PartRoad =
  { readonly by: 'request' } | { readonly by: 'line'; readonly line: string } | { readonly by: 'store' }

/** Where the other computer finds them. */
export type Parcel =
  | { readonly by: 'request'; readonly bytes: Uint8Array }
  | { readonly by: 'line'; readonly line: string; readonly part: string }
  | { readonly by: 'store'; readonly key: string; readonly secret: string }

export interface PartPlace {
  readonly ticket: string
  readonly offset: number
  readonly length: number
}
