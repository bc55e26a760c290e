/** Where a medium lies that a session elsewhere has shown. */
export type RemoteMediaOrigin =
  | { readonly kind: 'device'; readonly deviceId: string }
  | { readonly kind: 'ssh'; readonly remoteHostId: string; readonly workdir: string }

/** All of a small medium. */
export interface RemoteBytes {
  readonly bytes: Buffer
  readonly mimeType: string
}

/** A large one, which is read from there piece by piece as it is needed. */
export interface RemoteStream {
  readonly key: string
  readonly mimeType: string
}

/** The way to linked devices and hosts. Whoever keeps it supplies this. */
export interface RemoteMediaAccess {
  /** What is larger than `maxPeerBytes` stays there. */
  readRemoteDeviceFile(
    origin: RemoteMediaOrigin,
    url: string,
    options: { readonly maxPeerBytes: number },
  ): Promise<RemoteBytes | RemoteStream>
  openMediaStream(key: string, range: string | undefined, signal: AbortSignal | undefined): Promise<Response>
  /** The stream isn't read any more. */
  closeMediaStream(key: string): void
}
